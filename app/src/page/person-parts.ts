import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { Person } from '../account/person.ts';
import { whileSignedIn } from '../account/while-signed-in.ts';
import { whoAsks } from '../account/who-goes-in.ts';
import { type BoardChats, createBoardChats } from '../boards/board-chats.ts';
import { type ConnectedBoards, connectBoards } from '../boards/frame/connect-boards.tsx';
import { createKeptRecording, type KeptRecording } from '../calls/recording/kept-recording.ts';
import { createIncomingCalls, type IncomingCalls } from '../calls/ring/incoming-calls.ts';
import { isReadingLatest } from '../conversation/log/read-marks.ts';
import { keepDeletingFiles } from '../files/deleting/delete-files.ts';
import { createUploadHolds, type UploadHolds } from '../files/group-storage/upload-holds.ts';
import { connectPrivateChats } from '../invitations/connect-private-chats.ts';
import { type InShownRoom, offerPrivateChats } from '../invitations/offer-private-chats.tsx';
import type { PrivateChats } from '../invitations/private-chats.ts';
import { createAskToJoin } from '../joining/asking/ask-to-join.ts';
import { createWaysIn, type WaysIn } from '../joining/ways-in.ts';
import { createCodeEnding } from '../meeting-codes/end-old-codes.ts';
import { createNotices, type Notices, type RoomNews } from '../notifications/notices.ts';
import { shouldNotify } from '../notifications/notification-levels.ts';
import { createPersonNotifications, type PersonNotifications } from '../notifications/room-notifications.ts';
import type { Page } from '../open/page.ts';
import { offerContactCards } from '../people/cards/offer-cards.ts';
import { createParticipantPhotos, type ParticipantPhotos } from '../pictures/participant-photos.ts';
import { createSharedProjects, type SharedProjects } from '../projects/shared-projects.ts';
import { conversationKey, MAIN_CONVERSATION } from '../room/conversations/conversation-list.ts';
import { addKeptRelays } from '../room/facts/room-relays.ts';
import { projectFilterChips } from '../rooms/list/project-filter.ts';
import { createRoomList, type RoomList } from '../rooms/list/room-list.ts';
import { drawStart } from '../shell/start-view.tsx';
import { type ConnectedWork, connectWork } from '../tasks/everywhere/connect-work.tsx';
import { byId } from './page-elements.ts';
import type { PageParts } from './page-parts.ts';
import { part } from './start-problem.ts';

export type PersonParts = {
  readonly person: Person;
  /** How rooms come on screen. */
  readonly ways: WaysIn;
  readonly list: RoomList;
  readonly notices: Notices;
  /** Where they write to one other person each. Null for a visitor. */
  readonly chats: PrivateChats | null;
  /** What the person wants to hear of. */
  readonly notifications: PersonNotifications;
  /** Somebody calls. */
  readonly incoming: IncomingCalls;
  /** Files that wait until their group's computers take them. */
  readonly holds: UploadHolds;
  /** That they set for others. */
  readonly photos: ParticipantPhotos;
  /** Of a call. */
  readonly recording: KeptRecording;
  readonly boards: ConnectedBoards;
  /** The rooms to which those can belong. */
  readonly boardChats: BoardChats;
  /** What there is to do in all their rooms. */
  readonly work: ConnectedWork;
  readonly projects: SharedProjects;
};

type PersonPartsNeeds = {
  /** Told the number of unread messages in all rooms that are not muted. */
  unreadChanged(count: number): void;
  readonly inShownRoom: InShownRoom;
  /** Nobody is in a room before. */
  loadRoomParts(): Promise<unknown>;
};

/** Everything that somebody has as long as they act at this window. A new subject adds a line. */
export function personParts(
  person: Person,
  page: Page,
  parts: PageParts,
  { unreadChanged, inShownRoom, loadRoomParts }: PersonPartsNeeds,
): PersonParts {
  const { deliver, inbox, known, offers, pictures, composer, conversation } = parts;
  const { clock, relays, attendance } = page;
  // whatever else is on screen gives way to the rooms
  const showChats = () => parts.showDestination('chats');
  addKeptRelays(person.records, relays.choices);
  const holds = createUploadHolds();
  person.onClose(() => holds.keepThoseOf(() => false));
  const fetch: typeof window.fetch = (...request) => page.window.fetch(...request);
  person.onClose(keepDeletingFiles({ store: person.records, lock: page.lock, clock, fetch }));
  const boardChats = createBoardChats({
    clock,
    // what others have put there is theirs to share
    rooms: () => list.rooms.filter(({ invited }) => !invited),
    projectsOf: (rooms) =>
      projectFilterChips(rooms, projects.inList).map(({ key: id, name }) => {
        return { id, name, rooms: new Set(projects.inList.find(({ key }) => key === id)?.rooms) };
      }),
    openSaved: (roomId) => ways.openSaved(roomId),
    showChats,
    composer,
  });
  const boards = connectBoards(person, {
    place: byId('boards'),
    clock,
    network: page.network,
    chats: boardChats,
    say: page.showStatus,
    showOwnBoards: () => work?.showOwnBoards(),
  });
  const askToJoin = createAskToJoin({
    clock,
    name: person.name,
    rename: person.rename,
    whoAsks: () => whoAsks({ account: person.account, store: person.records, clock }, person.reconnect),
    openPool: (named) => relays.pool('lookup', named),
  });
  const ways = part('ways into rooms', () =>
    createWaysIn(person, page, { askToJoin, blocked: known.inRooms, loadParts: loadRoomParts }),
  );
  const recording = createKeptRecording();
  person.onClose(person.account.beforeEnd(() => (recording.isUnsaved ? 'Save or discard your recording' : null)));
  const viewport = byId('chatViewport');
  const notifications = createPersonNotifications({ ...page, person });
  const projectsOf = (roomId: string) => projects.of(roomId).map(({ key }) => key);
  const notices = createNotices({
    projectsOf,
    clock,
    person,
    deliver,
    settings: page.store,
    isOn: parts.mayNotify,
    isReading: (roomId, channel) =>
      conversation.shown === conversationKey(roomId, channel ?? MAIN_CONVERSATION) &&
      isReadingLatest(viewport, attendance),
    isAttended: () => attendance.isThere,
  });
  const incoming = createIncomingCalls({
    clock,
    person,
    deliver,
    windowCall: parts.windowCall,
    sound: parts.ringSound,
    isHeard: (roomId) =>
      parts.mayNotify() && shouldNotify(person.records, roomId, person.pubkey, nowSeconds(clock), projectsOf(roomId)),
    onHeard: notifications.onChange,
    lockIfFree: page.lockIfFree,
    channel: new BroadcastChannel('quendle.ring'),
  });
  const endOldCodes = createCodeEnding(page);
  let news: readonly RoomNews[] = [];
  let roomsBefore = 0;
  // the program's icon may still have a number from before
  let unreadBefore: number | null = null;
  function countUnread(): void {
    const heard = news.filter(({ roomId }) => !notifications.isMuted(roomId));
    const count = heard.reduce((total, { unread }) => total + unread.length, 0);
    if (count !== unreadBefore) unreadChanged(count);
    unreadBefore = count;
  }
  notifications.onChange(countUnread);
  const openRoom = ({ link, title }: { readonly link: string; readonly title: string }) => {
    showChats();
    ways.open(link, title);
  };
  const projects = createSharedProjects(person, page, {
    inbox,
    known,
    rooms: () => list.rooms,
    people: () =>
      (page.stage.shown?.joined?.session.participants() ?? []).map(({ participant: pubkey, name, agent }) => {
        return { pubkey, name, isAgent: agent };
      }),
    openRoom,
    notifications,
  });
  let work: ConnectedWork | null = null;
  const list = part('list of rooms', () =>
    createRoomList(person, page, {
      element: byId('rooms'),
      viewport,
      notifications,
      blocked: known.inRooms,
      willDestruct: notices.willDestruct,
      knocked: notices.knocked,
      forgetUnsent(roomId) {
        composer.forgetRoom(roomId);
        recording.forgetRoom(roomId);
        deliver.takeBackRoom(roomId);
      },
      open: openRoom,
      projects,
      onDrawn(drawn) {
        news = drawn.news;
        work?.changed();
        countUnread();
        endOldCodes();
        notices.follow(news);
        incoming.followOthers(drawn.calls, drawn.isOpen);
        // a private chat may have come, or gone
        if (drawn.rooms !== roomsBefore) offers.changed();
        roomsBefore = drawn.rooms;
        drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, drawn.rooms > 0);
      },
    }),
  );
  work = connectWork(person, page, {
    shell: byId('shell'),
    place: byId('work'),
    list,
    blocked: known.inRooms,
    projects,
    showDestination: parts.showDestination,
    openSaved: ways.openSaved,
  });
  const photos = createParticipantPhotos(person.records);
  const account = whileSignedIn(person, (signedIn) => {
    offerContactCards(signedIn, page, { known, offers });
    const chats = connectPrivateChats(signedIn, page, { inbox, known, list });
    offerPrivateChats(signedIn, page, {
      chats,
      ways,
      list,
      offers,
      showChats,
      inShownRoom,
      looksOf(pubkey) {
        const address = known.pictureOf(pubkey);
        return { name: known.nameOf(pubkey), picture: address ? pictures.at(address) : null };
      },
      block: async (pubkey) => known.current?.blocks.block(pubkey),
    });
    return { chats };
  });
  return {
    person,
    ways,
    list,
    holds,
    notices,
    notifications,
    incoming,
    photos,
    recording,
    boards,
    boardChats,
    work,
    projects,
    get chats() {
      return account.current?.chats ?? null;
    },
  };
}
