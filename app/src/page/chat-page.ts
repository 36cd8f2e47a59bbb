import { nowSeconds } from '../../../lib/flow/clock.ts';
import { furnish, type Part } from '../../../lib/flow/parts.ts';
import { whenIdle } from '../../../lib/flow/when-idle.ts';
import { menuKey } from '../../../lib/menu-commands.ts';
import { NEEDS_NOSTR } from '../account/network/account-network.ts';
import type { Person } from '../account/person.ts';
import { isBoardLink } from '../boards/frame/board-link.ts';
import { ownBoards } from '../boards/person-parts.ts';
import { pairByLink } from '../call-relay-node/page-parts.ts';
import { hidesAddress } from '../calls/connections/hidden-address.ts';
import { choicesAtDoor } from '../calls/host.ts';
import type { JoinChoices } from '../calls/join-choices.ts';
import { callOfWindow } from '../calls/page-parts.ts';
import { lastRecording } from '../calls/person-parts.ts';
import { messageBox } from '../conversation/page-parts.ts';
import { cutOffText } from '../files/cut-off.ts';
import { windowFiles } from '../files/page-parts.ts';
import { NOT_PAIRED, ownsNode } from '../home-node/own-pairing.ts';
import { homeOfWindow } from '../home-server/page-parts.ts';
import { createWindowHome } from '../home-server/window-home.ts';
import { createNewRoomSheet } from '../joining/create/new-room-sheet.tsx';
import { lifetimeSeconds, willSelfDestruct } from '../joining/create/room-lifetime.ts';
import { createDoor } from '../joining/door/show-door.ts';
import { createKeptRoomScreen } from '../joining/enter/show-kept-room.tsx';
import { loadRoomParts } from '../joining/host.ts';
import { openMeetingSheet } from '../joining/invite/weekly/meeting-sheet.tsx';
import { readWeeklyLink } from '../joining/invite/weekly/weekly-link.ts';
import { whoLetsMakerIn } from '../joining/link/made-elsewhere.ts';
import { openLinkSheet } from '../joining/link/open-link-sheet.tsx';
import { waysIn } from '../joining/person-parts.ts';
import { codeInLink } from '../meeting-codes/code-in-link.ts';
import { codeServiceOf } from '../meeting-codes/http-service.ts';
import { type OpenedCode, openJoinCodeSheet } from '../meeting-codes/join-code-sheet.tsx';
import { unreadBadge } from '../notifications/host.ts';
import { systemNotices } from '../notifications/page-parts.ts';
import { type OpenRoom, openRoom } from '../open/open-room.ts';
import { actingPerson, destinations, diagnose, personHere } from '../open/page-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import type { RoomContext } from '../open/room-context.ts';
import { createCardLinks, isCardLink } from '../people/cards/card-links.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { knownPeople, peopleOnScreen } from '../people/page-parts.ts';
import { sharedProjects } from '../projects/person-parts.ts';
import { projectRoomForLink } from '../projects/project-rooms.ts';
import { invitationsLabel } from '../projects/screen/project-words.ts';
import { partsOf } from '../records/stores.ts';
import { commandsOnScreen, type RoomCommands } from '../room/page-parts.ts';
import { pastInRoom } from '../rooms/past-in-room.ts';
import { listOfRooms } from '../rooms/person-parts.ts';
import { textSize } from '../settings/host.ts';
import { openNodeLink } from '../settings/page-parts.ts';
import { drawNewMenu } from '../shell/new-menu.tsx';
import { byId } from '../shell/page-elements.ts';
import { setUpUpdateNotice } from '../shell/update-notice.tsx';
import { workInRooms } from '../tasks/person-parts.ts';
import { createPage, type PageNeeds, pageNeeds } from './create-page.ts';
import { connectMainPane } from './main-pane.ts';
import { takePageAddress } from './page-address.ts';
import { PAGE_PARTS } from './page-parts.ts';
import { PERSON_PARTS } from './person-parts.ts';
import { showStartProblem } from './start-problem.ts';

export type ChatPageNeeds = PageNeeds & {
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
  let here: Person | null = null;
  let known: KnownPeople | null = null;
  let roomParts: readonly Part<OpenRoom>[] | null = null;
  const home = createWindowHome({ ...needs.routes, storage: needs.storage, clock: needs.clock, window: needs.window });
  const isVerifiedBox = (url: string) => known?.current?.boxes.isVerifiedBox(url) === true;
  const page = createPage(needs, home, isVerifiedBox);
  const { stage, network, clock, window, linkBase, dialogs, showStatus } = page;
  const person = () => here ?? actingPerson.of(page).current;
  /** Most starts show the list first, which needs none of that code. */
  async function loadParts(): Promise<void> {
    ({ ROOM_PARTS: roomParts } = await import('./room-parts.ts'));
  }
  furnish(page, [
    pageNeeds.by(() => needs),
    homeOfWindow.by(() => home),
    textSize.by(() => needs.textSize),
    unreadBadge.by(() => needs.unreadChanged),
    loadRoomParts.by(() => loadParts),
    personHere.by(() => ({
      get current() {
        return person();
      },
    })),
    ...PAGE_PARTS,
  ]);
  known = knownPeople.of(page);
  const people = actingPerson.of(page);
  const composer = messageBox.of(page);
  const { showDestination } = destinations.of(page);
  commandsOnScreen.of(page).onChange(needs.offer);
  const ways = () => waysIn.of(person());
  // a draft that is not kept would end with the page, and so would a recording that is not on the disk
  const mayLoseWork = () =>
    composer.mayLoseDrafts ||
    peopleOnScreen.of(page).mayLoseDrafts() ||
    needs.wouldLose(isUnsent) ||
    lastRecording.of(person()).mayBeLost ||
    ownBoards.of(person()).hasPendingEdits();
  window.addEventListener('beforeunload', (event) => mayLoseWork() && event.preventDefault());
  const { quendleDesktop: desktop } = window;
  const isOnCall = () => callOfWindow.of(page).isOn;
  if (desktop) setUpUpdateNotice({ element: byId('updateNotice'), desktop, mayLoseWork, isOnCall });
  const showChats = () => showDestination('chats');
  function begin(next: Person): void {
    furnish(next, [pageAround.by(() => page), ...PERSON_PARTS]);
    here = next;
  }
  begin(people.current);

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
      visitor: (roomId) => person().atDoor(roomId),
      pastIn: (access) => pastInRoom(person(), access),
      letsMakerIn: ({ link }) => whoLetsMakerIn(person().records, listOfRooms.of(person()).rooms, link),
      cutOff: (access) => cutOffText(page, access),
      confirmInRoom: dialogs.confirmInRoom,
      signIn: () => person().signIn(),
      switchPersona: () => people.actions.switchPersona(),
      retry: (room) => ways().retry(room),
      stop: () => stage.show(null),
      goBack: ({ link, title }) => ways().open(link, title),
      hidesAddress: () => hidesAddress(page.store),
      projectOf: ({ link, access }) => projectRoomForLink(link, sharedProjects.of(person()).rooms, access?.roomId),
      async join(room, { name, byNameAlone, call }) {
        callChoices.set(room, call);
        person().rename(name, { byNameAlone });
        await ways().join(room, { byNameAlone });
      },
    }),
    drawKept: createKeptRoomScreen({
      bar: byId('roomBar'),
      viewport: byId('chatViewport'),
      log: byId('chatLog'),
      messageBox: byId('chatForm'),
      note: byId('roomOver'),
      clock,
      known: known.inRooms.known,
      receiveIn: windowFiles.of(page).receiveIn,
      leave: () => stage.show(null),
      retry: (room) => void ways().retry(room),
    }),
  });
  /** Whoever runs the service of meeting codes does not choose what else is opened. */
  function opensOwnLink(link: string): boolean {
    const isOwn = link.startsWith(`${linkBase}#`);
    if (isOwn) ways().open(link);
    return isOwn;
  }
  function openBoard(link: string): boolean {
    if (!isBoardLink(link)) return false;
    workInRooms.of(person()).showOwnBoards();
    ownBoards.of(person()).open(link);
    return true;
  }
  const openCard = createCardLinks(page, known);
  const joinByCode = (opened: OpenedCode | null) =>
    openJoinCodeSheet(window.document, { service: codeServiceOf(page), open: opensOwnLink }, opened);
  const joinCode = page.codeService === undefined ? null : () => joinByCode(null);
  function openRoomBy(fragment: string): void {
    showChats();
    ways().open(`${linkBase}#${fragment}`);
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
      openNodeLink(page, link) ||
      pairByLink(page, link) ||
      ways().open(link, title),
    openSaved: (roomId) => ways().openSaved(roomId),
    onOpenRoom: systemNotices.of(page).system.onOpenRoom,
    openCode: joinByCode,
    showChats,
  });
  stage.onChange(() => showStatus({ kind: 'done', text: '' }));
  stage.onLink((link) => listOfRooms.of(person()).show(link));
  stage.onEntered((room, joined) => {
    showStatus({ kind: 'done', text: '' });
    try {
      if (!roomParts) throw new Error('Its parts have not been loaded');
      const choices = choicesAtDoor.by(() => callChoices.get(room) ?? null);
      furnish(openRoom(room, joined, person(), page), [choices, ...roomParts]);
    } catch (error) {
      console.error('A room could not be shown:', error);
      stage.close(room);
      showStatus({ kind: 'problem', text: ROOM_NOT_SHOWN });
    }
  });
  people.onChange((next, before) => {
    // another persona has other rooms, and asks for the link on screen as who they are
    const askAgain = address.leaveForNow();
    void before.close();
    composer.writeAs(next.pubkey, false);
    try {
      begin(next);
    } catch (error) {
      console.error('The window could not be built anew:', error);
      showStartProblem(window);
      return;
    }
    askAgain();
  });
  // where all accounts share their rooms, the next person does not get the words of the one before
  const writeAsAccount = () => composer.writeAs(person().pubkey, true);
  people.account.onChange(writeAsAccount);
  writeAsAccount();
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
    needsName: () => person().name() === null,
    hasNode: () => ownsNode(person()),
    seconds: page.seconds,
    async start({ roomName, yourName, asks, onNode, lifetime }, signal, say) {
      if (onNode && !ownsNode(person())) return NOT_PAIRED;
      if (!onNode && !network.nostr) return NEEDS_NOSTR;
      person().rename(yourName);
      if (onNode) {
        await ways().startOnNode({ name: roomName, asks: true, lifetime: lifetimeSeconds(lifetime) }, signal, say);
        showChats();
        return null;
      }
      // somebody has to let people into a room that asks, so it has no end
      const ending = asks
        ? { lifetime: null }
        : { lifetime: lifetimeSeconds(lifetime), destruct: willSelfDestruct(lifetime) };
      await ways().start({ name: roomName, asks, ...ending }, signal);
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
      diagnose: () => diagnose.of(page)(),
    });
  function find(): void {
    showChats();
    // a small window shows the room in place of the list
    if (!byId('rooms').checkVisibility()) stage.show(null);
    listOfRooms.of(person()).find();
  }

  byId('newRoom').addEventListener('click', newRoom);
  byId('homeOpenLink').addEventListener('click', openLink);
  byId('homeJoinCode').hidden = joinCode === null;
  byId('homeJoinCode').addEventListener('click', () => joinCode?.());
  function showNewMenu(next: Person): void {
    const projects = sharedProjects.of(next);
    const draw = () =>
      drawNewMenu(byId('newMenuPlace'), {
        newRoom,
        openLink,
        joinCode,
        projectsLabel: invitationsLabel(projects.invitations),
        invitations: projects.invitations,
        openProjects: () => projects.open(),
        newProject: () => projects.begin(),
        key: menuKey('new-room', desktop),
      });
    next.onClose(projects.onChange(draw));
    draw();
  }
  people.onChange(showNewMenu);
  showNewMenu(person());

  // so that the others do not think for a minute that this person is still there
  window.addEventListener('pagehide', ({ persisted }) => persisted || stage.endAll());
  // rooms do not wait for the signer
  address.openFirst();
  // once the list is drawn, so that the first press waits for nothing; whoever goes in hears what fails
  whenIdle(() => void loadParts().catch(() => {}));
  return { newRoom, openLink, joinCode, showDestination, find, diagnose: diagnose.of(page) };
}
