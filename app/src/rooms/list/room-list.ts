import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { formatClock } from '../../../../lib/ui/dates.ts';
import type { Person } from '../../account/person.ts';
import { whileSignedIn } from '../../account/while-signed-in.ts';
import { labelPeople } from '../../conversation/log/person-label.ts';
import { isReadingLatest } from '../../conversation/log/read-marks.ts';
import { startNodeRoomKeepers } from '../../home-node/background-keepers.ts';
import type { AskedRooms } from '../../joining/asking/asked-rooms.ts';
import { tellOfKnock } from '../../joining/letting-in/knock-at-closed-room.ts';
import { takeListedLink } from '../../joining/link/follow-link.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import type { Notices, RoomNews } from '../../notifications/notices.ts';
import type { PersonNotifications } from '../../notifications/room-notifications.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import { roomIdOf } from '../../open/room-context.ts';
import type { RoomBlocks } from '../../people/blocks.ts';
import { onRotatedRoom } from '../../records/rotated-rooms.ts';
import { onSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { rememberRoom, roomTitle } from '../../records/saved-rooms.ts';
import { dismissSelfDestructed, recentSelfDestructs } from '../../tidy-up/recent-self-destructs.ts';
import type { TidyUpRoom } from '../forgetting/tidy-up-flow.ts';
import { followOpenRoomAppearance, type OpenRoomAppearance } from '../room-appearance.ts';
import { followRoomsOfPerson } from '../rooms-of-person.ts';
import { createLeaving, type Leaving } from './leaving.ts';
import { followUse } from './list-in-use.ts';
import { isOpen, type ListState, newsOf, roomsToWatch, withoutSeen } from './list-state.ts';
import { followLiveRooms } from './live-rooms.ts';
import { noteReadingOfRoom } from './note-reading.ts';
import { pinnedRooms, pinRoom } from './pins.ts';
import { type ProjectInList, roomsNotOpened } from './project-filter.ts';
import type { RoomSummaries } from './room-summaries.ts';
import { roomsAskedFor } from './rooms-asked-for.ts';
import { createSharedRun } from './shared-run.ts';
import { createRoomListScreen } from './show-room-list.ts';
import { summaryOfShownRoom } from './shown-room.ts';

export type RoomListNeeds = {
  /** The element `rooms` of the page's own markup. */
  readonly element: HTMLElement;
  /** The element in which a conversation scrolls. */
  readonly viewport: HTMLElement;
  open(room: Pick<SavedRoom, 'link'> & { readonly title: string }): void;
  readonly notifications: PersonNotifications;
  /** Tells the person that a room will soon destroy itself. */
  willDestruct: Notices['willDestruct'];
  /** Tells the person that a guest asks to come into a room that they do not have open. */
  knocked: Notices['knocked'];
  readonly blocked: RoomBlocks;
  /** The person's projects. Their rooms stand in the list as well. */
  readonly projects: {
    readonly rooms: readonly { readonly room: string; readonly name: string; readonly link: string }[];
    readonly inList: readonly ProjectInList[];
    onChange(listener: () => void): () => void;
  };
  /** The rooms at whose doors the person waits. */
  readonly asked: AskedRooms;
  /** Forgets what the person has made in the room and not sent, and takes its notices off the screen. */
  forgetUnsent(roomId: string): void;
  /** Called after each drawing. */
  onDrawn(list: DrawnList): void;
};

export type DrawnList = {
  readonly rooms: number;
  readonly news: readonly RoomNews[];
  /** The calls in private chats that are not open here. */
  readonly calls: readonly CallNews[];
  /** Whether the room is on screen, on its way there, or docked. */
  isOpen(roomId: string): boolean;
};

/** One person's rooms, what is new in them, and how far the person has read. It ends with them. */
export type RoomList = {
  /** The rooms as their records were read last. */
  readonly rooms: readonly SavedRoom[];
  readonly look: RoomSummaries['look'];
  /** Says which link is on screen now, or null for none. */
  show(link: string | null): void;
  /** Adds a room to which the person was invited. */
  add(room: Parameters<typeof rememberRoom>[1]): void;
  /** Says that the person is in the room. Gives what its members call it. */
  entered(room: OpenRoom): OpenRoomAppearance;
  /** Notes how far the person reads the room's own conversation, until `shown` ends. `onRead` hears when they have read on. */
  reads(room: OpenRoom, shown: Life, onRead: () => void): void;
  /** Notes that the person has left a room that stays in their list. */
  readonly leave: Leaving['leave'];
  /** Moves the focus to the field in which rooms are looked for by name. */
  find(): void;
  isPinned(roomId: string): boolean;
  /** Puts the room above the others, or back among them. */
  pin(roomId: string): void;
  /** The listener is told when a room was put above the others, or back. */
  onPinned(listener: () => void): () => void;
  readonly tidyUp: TidyUpRoom;
};

const NOT_PINNED = 'This device could not keep that. Check that its disk has space left, then try again.';

/** A hundred rooms have their first news within seconds, and are drawn a few times meanwhile. */
const TOGETHER_MS = 100;
/** After this wait it is noted how far the person has read a conversation that they look at. */
const NOTED_AFTER_MS = 2500;

/** The engine's formats for times take longer to load than the whole list, so its first picture goes without them. */
const FORMATS_AFTER_MS = 200;

/**
 * Keeps what is known of the rooms in one `ListState`, whose rules are pure functions. `rooms-of-person.ts` tells which rooms the
 * person has, and `live-rooms.ts` what is said in them.
 */
export function createRoomList(person: Person, page: Page, needs: RoomListNeeds): RoomList {
  const { records } = person;
  const { notifications, blocked, projects, asked, viewport } = needs;
  const { store, clock, seconds, nodes, network, window, stage, attendance, showStatus } = page;
  let state: ListState = { rooms: [], pins: pinnedRooms(records), entered: [], shownLink: null, seenRoom: null };
  /** The room whose own conversation is on screen. */
  let readRoom: string | null = null;
  let hasFormats = false;
  let knowsBlocked = false;
  const pinned = createListeners('pins');

  const drawing = createSharedRun(person, clock, TOGETHER_MS, () => {
    state = { ...state, seenRoom: readRoom && isReadingLatest(viewport, attendance) ? readRoom : null };
    const { rooms: listed, shownLink, seenRoom } = state;
    screen.draw([...listed, ...roomsAskedFor(asked.all, listed)], shownLink);
    const news = listed.flatMap((room) => newsIn(room) ?? []);
    needs.onDrawn({
      rooms: listed.length,
      news,
      calls: live.callsIn(news),
      isOpen: (roomId) => isOpen(state, roomId),
    });
    // the person may look away before it is noted that they have read this
    if (listed.some((room) => room.roomId === seenRoom && live.summaryOf(room)?.unread)) lookingAgain.soon();
  });
  const lookingAgain = createSharedRun(person, clock, NOTED_AFTER_MS, drawing.soon);

  /** Reads the list anew, once for a burst of changes: each record has to be unsealed. */
  const loading = createSharedRun(person, clock, TOGETHER_MS, () => {
    const own = rooms.list();
    state = { ...state, rooms: [...own, ...roomsNotOpened(projects.rooms, own)], pins: pinnedRooms(records) };
    // another device of the account may have given the rooms other links
    state.entered.forEach(takeListedLink);
    drawing.now();
    const mayWatch = network.nostr && knowsBlocked;
    live.watch(mayWatch ? roomsToWatch(state, nowSeconds(clock), leaving.isLeaving) : []);
  });

  const summaryOf = (room: SavedRoom) => withoutSeen(state, room.roomId, live.summaryOf(room));
  const newsIn = (room: SavedRoom) => newsOf(room, summaryOf(room), nowSeconds(clock));

  const live = followLiveRooms(person, page, {
    blocked,
    changed: drawing.soon,
    resaved: loading.soon,
    followReading: (room) => rooms.account.reading.follow(room),
    knocked(room, guest) {
      const { roomId } = room;
      const news = newsIn(room) ?? { roomId, title: roomTitle(room), nameOf: labelPeople([]) };
      return tellOfKnock(news, guest, { notify: needs.knocked, say: showStatus });
    },
  });
  const rooms = followRoomsOfPerson(person, page, {
    changed: loading.soon,
    willDestruct: needs.willDestruct,
    async close(roomId) {
      live.end(roomId);
      for (const room of [stage.shown, stage.docked]) if (room && roomIdOf(room) === roomId) stage.close(room);
      needs.forgetUnsent(roomId);
      loading.soon();
      await stage.settled();
    },
  });
  const leaving = createLeaving({ records, clock, life: person, say: showStatus, changed: loading.soon });
  person.onClose(
    startNodeRoomKeepers({
      records,
      requests: nodes.requests,
      owner: () => person.account.current?.signer ?? null,
      isListed: (roomId) => state.rooms.some((room) => room.roomId === roomId),
      entered(roomId) {
        live.end(roomId);
        loading.soon();
      },
    }),
  );

  function pin(roomId: string): void {
    try {
      pinRoom(records, roomId, !state.pins.has(roomId));
    } catch (error) {
      console.warn('A pin could not be kept:', error);
      showStatus({ kind: 'problem', text: NOT_PINNED });
    }
    loading.now();
    pinned.tell();
  }

  function forgetRequest(link: string): void {
    asked.drop(link);
    const { atDoor } = stage;
    if (atDoor?.link === link) stage.close(atDoor);
  }

  const screen = createRoomListScreen({
    element: needs.element,
    seconds,
    actions: {
      open: needs.open,
      forget: rooms.forget,
      forgetRequest: ({ link }) => forgetRequest(link),
      tidyUp: ({ roomId }) => rooms.tidyUp(roomId),
      pin: ({ roomId }) => pin(roomId),
      notifications: ({ roomId }) => notifications.in(roomId),
      dismiss(id) {
        dismissSelfDestructed(store, nowSeconds(clock), id);
        drawing.now();
      },
    },
    timeOfDay: (at) => (hasFormats ? formatClock(at) : null),
    summary: summaryOf,
    pins: () => state.pins,
    projects: () => projects.inList,
    selfDestructed: () => recentSelfDestructs(store, nowSeconds(clock)),
    isMuted: notifications.isMuted,
    isInUse: followUse(person, needs.element, { clock, onLeft: drawing.soon }),
    sync: rooms.account,
  });

  /** Looks into all rooms anew, for another account or over other networks. */
  function lookAnew(): void {
    live.clear();
    loading.soon();
  }
  whileSignedIn(person, ({ onClose }) => {
    lookAnew();
    onClose(() => {
      screen.forgetSearch();
      lookAnew();
    });
  });
  const endings = [
    clock.later(() => {
      hasFormats = true;
      drawing.soon();
    }, FORMATS_AFTER_MS),
    // the connections of all watches have ended with the account's earlier choice of networks
    network.listen(lookAnew),
    notifications.onChange(drawing.soon),
    projects.onChange(loading.soon),
    asked.onChange(drawing.soon),
    live.clear,
  ];
  for (const end of endings) person.onClose(end);
  onRotatedRoom(window, person.signal, (roomId) => {
    live.endReplaced(roomId);
    loading.soon();
  });
  onSavedRoom(window, person.signal, loading.soon);
  loading.now();
  void blocked.opened.then(() => {
    knowsBlocked = true;
    loading.soon();
  });

  return {
    get rooms() {
      return state.rooms;
    },
    look: live.look,
    show(shownLink) {
      state = { ...state, shownLink };
      // the list is drawn at once, because the person may have pressed on a row
      drawing.now();
      loading.soon();
    },
    add(room) {
      rememberRoom(records, { ...room, invited: true });
      loading.soon();
    },
    entered(room) {
      const { roomId } = room.session;
      state = { ...state, entered: [...state.entered, room] };
      leaving.isBack(roomId);
      room.onClose(() => {
        state = { ...state, entered: state.entered.filter((each) => each !== room) };
        loading.soon();
      });
      rooms.account.entered(room);
      const appearance = followOpenRoomAppearance(room, drawing.soon);
      live.ask(
        roomId,
        summaryOfShownRoom(room, { appearance, name: person.name(room.session), changed: drawing.soon }),
      );
      room.on('title', loading.soon);
      loading.soon();
      return appearance;
    },
    reads(room, shown, onRead) {
      const { roomId } = room.session;
      const end = noteReadingOfRoom(room, {
        viewport,
        reading: rooms.account.reading,
        onRead(read) {
          state = { ...state, rooms: state.rooms.map((each) => (each.roomId === roomId ? (read ?? each) : each)) };
          drawing.soon();
          onRead();
        },
      });
      readRoom = roomId;
      shown.onClose(() => {
        readRoom = null;
        end();
      });
    },
    leave: leaving.leave,
    find: screen.find,
    isPinned: (roomId) => state.pins.has(roomId),
    pin,
    onPinned: pinned.add,
    tidyUp: rooms.tidyUp,
  };
}
