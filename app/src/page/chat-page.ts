import { nowSeconds } from '../../../lib/flow/clock.ts';
import { whenIdle } from '../../../lib/flow/when-idle.ts';
import { menuKey } from '../../../lib/menu-commands.ts';
import { isPrivateChat } from '../../../lib/room/access/room-policy.ts';
import { NEEDS_NOSTR } from '../account/network/account-network.ts';
import type { Person } from '../account/person.ts';
import { isBoardLink } from '../boards/frame/board-link.ts';
import { hidesAddress } from '../calls/connections/hidden-address.ts';
import type { JoinChoices } from '../calls/join-choices.ts';
import { NOT_PAIRED, ownsNode } from '../home-node/own-pairing.ts';
import { createWindowHome } from '../home-server/window-home.ts';
import type { InShownRoom } from '../invitations/offer-private-chats.tsx';
import { createNewRoomSheet } from '../joining/create/new-room-sheet.tsx';
import { lifetimeSeconds, willSelfDestruct } from '../joining/create/room-lifetime.ts';
import { createDoor } from '../joining/door/show-door.ts';
import { createKeptRoomScreen } from '../joining/enter/show-kept-room.tsx';
import { openMeetingSheet } from '../joining/invite/weekly/meeting-sheet.tsx';
import { readWeeklyLink } from '../joining/invite/weekly/weekly-link.ts';
import { newcomersNote } from '../joining/invite/who-lets-in.ts';
import { letsInByHand } from '../joining/letting-in/knock-setting.ts';
import { openLinkSheet } from '../joining/link/open-link-sheet.tsx';
import { codeInLink } from '../meeting-codes/code-in-link.ts';
import { codeServiceOf } from '../meeting-codes/http-service.ts';
import { type OpenedCode, openJoinCodeSheet } from '../meeting-codes/join-code-sheet.tsx';
import { openRoom } from '../open/open-room.ts';
import type { RoomContext } from '../open/room-context.ts';
import { createCardLinks, isCardLink } from '../people/cards/card-links.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { projectRoomForLink } from '../projects/project-rooms.ts';
import { invitationsLabel } from '../projects/screen/project-words.ts';
import { partsOf } from '../records/stores.ts';
import { PRIVATE_CHAT } from '../room/bar/who-line.ts';
import { drawNewMenu } from '../shell/new-menu.tsx';
import { setUpUpdateNotice } from '../shell/update-notice.tsx';
import { createPage, type PageNeeds } from './create-page.ts';
import { connectMainPane } from './main-pane.ts';
import { takePageAddress } from './page-address.ts';
import { byId } from './page-elements.ts';
import { pageParts } from './page-parts.ts';
import { personParts } from './person-parts.ts';
import type { furnish, RoomCommands } from './room-parts.ts';
import { part, showStartProblem } from './start-problem.ts';

export type ChatPageNeeds = PageNeeds & {
  /** Whether a full disk has not taken what stands in such records now. */
  wouldLose(isMeant: (key: string) => boolean): boolean;
  /** What menus can do with the room on screen, or null while the person is in none. */
  offer(commands: RoomCommands | null): void;
  /** Told the number of unread messages in all rooms that are not muted. */
  unreadChanged(count: number): void;
  /** Told whether somebody acts here with a Nostr account. */
  accountChanged(hasAccount: boolean): void;
};

/** What somebody is writing, or has sent and no relay has yet. */
const isUnsent = (key: string): boolean => /^quendle\.(draft\.v1|pending)\./.test(partsOf(key).name);

const ROOM_NOT_SHOWN =
  'Something in this room failed, so it cannot be shown. Open it again, or close this window and start Quendle anew.';

/**
 * Three lives make up the page, and each has one list of its parts: the window's (`page-parts.ts`), that of whoever acts in it
 * (`person-parts.ts`) and that of an open room (`room-parts.ts`). Here stands only who hears of whom.
 */
export function createChatPage(needs: ChatPageNeeds) {
  let known: KnownPeople | null = null;
  const isVerifiedBox = (url: string) => known?.current?.boxes.isVerifiedBox(url) === true;
  const home = createWindowHome({ ...needs.routes, storage: needs.storage, clock: needs.clock, window: needs.window });
  const page = part('connections and archive', () => createPage(needs, home, isVerifiedBox));
  const { stage, network, clock, window, linkBase, dialogs, showStatus } = page;
  let commands: RoomCommands | null = null;
  let furnishRoom: typeof furnish | null = null;
  /** Most starts show the list first, which needs none of that code. */
  async function loadRoomParts(): Promise<void> {
    ({ furnish: furnishRoom } = await import('./room-parts.ts'));
  }
  const invite = () => commands?.invite?.();
  const joinRule = () => {
    const access = stage.shown?.access;
    if (access?.policy?.members) return null;
    return newcomersNote(Boolean(access && letsInByHand(here.person.records, access)));
  };
  const parts = pageParts(page, needs, {
    home,
    invite,
    joinRule,
    readers: () => {
      const { shown } = stage;
      const me = shown?.joined?.session.participant ?? '';
      if (!shown || !isPrivateChat(shown.access?.policy, me)) return null;
      const isNamed = shown.title !== PRIVATE_CHAT && !shown.access?.policy?.quiet;
      return `Only you and ${isNamed ? shown.title : 'the other person'} can read this.`;
    },
    shareRelays: () => commands?.shareRelays ?? null,
    openRoom: ({ link, title }) => here.ways.open(link, title),
    keepInvitation: async (rumor) => (await here.chats?.keep(rumor)) ?? 'later',
  });
  const { people, composer, showDestination } = parts;
  known = parts.known;
  // a draft that is not kept would end with the page, and so would a recording
  const mayLoseWork = () =>
    parts.mayLoseDrafts() || needs.wouldLose(isUnsent) || here.recording.isUnsaved || here.boards.hasPendingEdits();
  window.addEventListener('beforeunload', (event) => mayLoseWork() && event.preventDefault());
  const { quendleDesktop: desktop } = window;
  if (desktop) setUpUpdateNotice({ element: byId('updateNotice'), desktop, mayLoseWork });
  const showChats = () => showDestination('chats');
  const inShownRoom: InShownRoom = {
    joinCall: (choices) => commands?.joinCall(choices),
    compareWords: (participant, name) => commands?.compareWords(participant, name),
    inviteToRoom: (participant, name) => commands?.inviteToRoom(participant, name),
  };
  const { unreadChanged } = needs;
  const partsOf = (person: Person) => personParts(person, page, parts, { unreadChanged, inShownRoom, loadRoomParts });
  let here = partsOf(people.current);

  /** What people have chosen at the door of a room. */
  const callChoices = new WeakMap<RoomContext, JoinChoices>();
  const drawMainPane = connectMainPane({
    stage,
    shell: byId('shell'),
    start: byId('start'),
    roomArea: byId('roomArea'),
    drawDoor: createDoor({
      element: byId('identity'),
      clock,
      visitor: (roomId) => here.person.atDoor(roomId),
      confirmInRoom: dialogs.confirmInRoom,
      signIn: () => here.person.signIn(),
      switchPersona: () => people.actions.switchPersona(),
      retry: (room) => here.ways.retry(room),
      stop: () => stage.show(null),
      goBack: ({ link, title }) => here.ways.open(link, title),
      hidesAddress: () => hidesAddress(page.store),
      projectOf: ({ link, access }) => projectRoomForLink(link, here.projects.rooms, access?.roomId),
      async join(room, { name, byNameAlone, call }) {
        callChoices.set(room, call);
        here.person.rename(name);
        await here.ways.join(room, { byNameAlone });
      },
    }),
    drawKept: createKeptRoomScreen({
      bar: byId('roomBar'),
      viewport: byId('chatViewport'),
      log: byId('chatLog'),
      messageBox: byId('chatForm'),
      note: byId('roomOver'),
      clock,
      known: parts.known.inRooms.known,
      leave: () => stage.show(null),
      retry: (room) => void here.ways.retry(room),
    }),
  });
  /** Whoever runs the service of meeting codes does not choose what else is opened. */
  function opensOwnLink(link: string): boolean {
    const isOwn = link.startsWith(`${linkBase}#`);
    if (isOwn) here.ways.open(link);
    return isOwn;
  }
  function openBoard(link: string): boolean {
    if (!isBoardLink(link)) return false;
    here.work.showOwnBoards();
    here.boards.open(link);
    return true;
  }
  const openCard = createCardLinks(page, parts.known);
  const joinByCode = (opened: OpenedCode | null) =>
    openJoinCodeSheet(window.document, { service: codeServiceOf(page), open: opensOwnLink }, opened);
  const joinCode = page.codeService === undefined ? null : () => joinByCode(null);
  function openRoomBy(fragment: string): void {
    showChats();
    here.ways.open(`${linkBase}#${fragment}`);
  }
  function openMeeting(link: string): boolean {
    const meeting = readWeeklyLink(link);
    if (meeting) openMeetingSheet(window.document, meeting, clock.nowMs(), openRoomBy);
    return meeting !== null;
  }
  const address = takePageAddress(window, needs.tab, stage, {
    webOrigin: page.webOrigin,
    open: (link, title) =>
      openMeeting(link) ||
      openCard(link) ||
      openBoard(link) ||
      parts.openNodeLink(link) ||
      parts.openCallRelayLink(link) ||
      here.ways.open(link, title),
    openSaved: (roomId) => here.ways.openSaved(roomId),
    onOpenRoom: parts.onOpenRoom,
    openCode: joinByCode,
    showChats,
  });
  stage.onChange(() => showStatus({ kind: 'done', text: '' }));
  stage.onLink((link) => here.list.show(link));
  stage.onEntered((room, joined) => {
    showStatus({ kind: 'done', text: '' });
    try {
      if (!furnishRoom) throw new Error('Its parts have not been loaded');
      furnishRoom(openRoom(room, joined, here.person, page), parts, here, {
        invite,
        callChoices: callChoices.get(room) ?? null,
        offer(next) {
          commands = next;
          needs.offer(next);
        },
      });
    } catch (error) {
      console.error('A room could not be shown:', error);
      stage.close(room);
      showStatus({ kind: 'problem', text: ROOM_NOT_SHOWN });
    }
  });
  people.onChange((person, before) => {
    // another persona has other rooms, and asks for the link on screen as who they are
    const askAgain = address.leaveForNow();
    void before.close();
    composer.writeAs(person.pubkey, before.pubkey);
    try {
      here = partsOf(person);
    } catch (error) {
      console.error('The window could not be built anew:', error);
      showStartProblem(window);
      return;
    }
    askAgain();
  });
  people.account.onChange(drawMainPane);
  const goHomeAs = () => home.routes.actAs(people.account.current?.signer ?? null);
  people.account.onChange(goHomeAs);
  goHomeAs();
  const tellAccount = () => needs.accountChanged(people.account.remembered !== null);
  people.account.onChange(tellAccount);
  tellAccount();
  // the names of personas come later
  people.onShown(drawMainPane);

  const newRoom = createNewRoomSheet({
    document: window.document,
    needsName: () => here.person.name() === null,
    seconds: page.seconds,
    async start({ roomName, yourName, asks, onNode, lifetime }, signal, say) {
      if (onNode && !ownsNode(here.person)) return NOT_PAIRED;
      if (!onNode && !network.nostr) return NEEDS_NOSTR;
      here.person.rename(yourName);
      if (onNode) {
        await here.ways.startOnNode({ name: roomName, asks: true, lifetime: lifetimeSeconds(lifetime) }, signal, say);
        showChats();
        return null;
      }
      // somebody has to let people into a room that asks, so it has no end
      const ending = asks
        ? { lifetime: null }
        : { lifetime: lifetimeSeconds(lifetime), destruct: willSelfDestruct(lifetime) };
      await here.ways.start({ name: roomName, asks, ...ending }, signal);
      showChats();
      return null;
    },
  });
  const openLink = () =>
    openLinkSheet(window.document, {
      clock,
      openerOf(link) {
        const code = codeInLink(link);
        if (code) return () => joinByCode(code);
        if (isCardLink(link, nowSeconds(clock))) return () => void openCard(link);
        return isBoardLink(link) ? () => void openBoard(link) : null;
      },
      openRoom: openRoomBy,
      diagnose: () => parts.diagnose(),
    });
  function find(): void {
    showChats();
    // a small window shows the room in place of the list
    if (!byId('rooms').checkVisibility()) stage.show(null);
    here.list.find();
  }

  byId('newRoom').addEventListener('click', newRoom);
  byId('homeOpenLink').addEventListener('click', openLink);
  byId('homeJoinCode').hidden = joinCode === null;
  byId('homeJoinCode').addEventListener('click', () => joinCode?.());
  drawNewMenu(byId('newMenuPlace'), {
    newRoom,
    openLink,
    joinCode,
    projectsLabel: () => invitationsLabel(here.projects.invitations),
    openProjects: () => here.projects.open(),
    newProject: () => here.projects.begin(),
    key: menuKey('new-room', desktop),
  });

  // so that the others do not think for a minute that this person is still there
  window.addEventListener('pagehide', ({ persisted }) => persisted || stage.endAll());
  // rooms do not wait for the signer
  address.openFirst();
  // once the list is drawn, so that the first press waits for nothing; whoever goes in hears what fails
  whenIdle(() => void loadRoomParts().catch(() => {}));
  return { newRoom, openLink, joinCode, showDestination, find, diagnose: parts.diagnose };
}
