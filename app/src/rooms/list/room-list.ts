import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { NodeAsk } from '../../../../lib/home-node/ask.ts';
import { callsAmong } from '../../../../lib/session/people-view.ts';
import { formatClock } from '../../../../lib/ui/dates.ts';
import type { Person } from '../../account/person.ts';
import { labelPeople } from '../../conversation/log/person-label.ts';
import { isReadingLatest, noteWhatIsRead } from '../../conversation/log/read-marks.ts';
import { startNodeRoomKeepers } from '../../home-node/background-keepers.ts';
import { takeListedLink } from '../../joining/link/follow-link.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import type { Notices, RoomNews } from '../../notifications/notices.ts';
import type { PersonNotifications } from '../../notifications/room-notifications.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import type { RoomBlocks } from '../../people/blocks.ts';
import { onForgottenRoom } from '../../records/forgotten-rooms.ts';
import { unreadLate } from '../../records/late-messages.ts';
import { keptVisitor } from '../../records/participant-key.ts';
import { forgetCollections } from '../../records/room-collections.ts';
import { onRotatedRoom } from '../../records/rotated-rooms.ts';
import { isRoomOver, loadSavedRoom, onSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { rememberRoom, roomTitle } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { destructHeadsUp } from '../../room/endings/heads-up.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import { dismissSelfDestructed, recentSelfDestructs } from '../../tidy-up/recent-self-destructs.ts';
import { createRoomForgetting } from '../forget-room.ts';
import { followAccount } from '../of-account/follow-account.ts';
import { followOpenRoomAppearance, type OpenRoomAppearance } from '../room-appearance.ts';
import { followSelfDestructs } from '../self-destructs.ts';
import { createForgetFlow } from './forget-flow.ts';
import { createLeaving, type Leaving } from './leaving.ts';
import { pinnedRooms, pinRoom } from './pins.ts';
import { type ProjectInList, roomsNotOpened } from './project-filter.ts';
import { createRoomSummaries, type RoomSummaries } from './room-summaries.ts';
import type { SummaryWithNews } from './room-summary.ts';
import { createRoomListScreen } from './show-room-list.ts';
import { summaryOfShownRoom } from './shown-room.ts';
import { createTidyUpFlow, type TidyUpRoom } from './tidy-up-flow.ts';
import { watchRooms } from './watch-rooms.ts';
import { type SavedRoomWatch, watchSavedRoom } from './watch-saved-room.ts';

export type RoomListNeeds = {
  /** `rooms` of the page's own markup. */
  readonly element: HTMLElement;
  /** What a conversation is read in. */
  readonly viewport: HTMLElement;
  open(room: Pick<SavedRoom, 'link'> & { readonly title: string }): void;
  readonly notifications: PersonNotifications;
  /** A room will soon destroy itself. */
  willDestruct: Notices['willDestruct'];
  /** Somebody asks to come into a room that the person does not have open. */
  knocked: Notices['knocked'];
  readonly blocked: RoomBlocks;
  /** Their rooms stand in the list as well. */
  readonly projects: {
    readonly rooms: readonly { readonly room: string; readonly name: string; readonly link: string }[];
    readonly inList: readonly ProjectInList[];
    onChange(listener: () => void): () => void;
  };
  /** Of what the person has made in the room and not sent, nothing comes back. No notice of it stays on the screen. */
  forgetUnsent(roomId: string): void;
  /** Told after each drawing. */
  onDrawn(list: DrawnList): void;
};

export type DrawnList = {
  readonly rooms: number;
  readonly news: readonly RoomNews[];
  /** In private chats that nobody has opened here. */
  readonly calls: readonly CallNews[];
  /** The room is on screen, on its way there, or docked. */
  isOpen(roomId: string): boolean;
};

/** One person's rooms, what is new in them, and how far the person has read. It ends with them. */
export type RoomList = {
  /** As they were read last. */
  readonly rooms: readonly SavedRoom[];
  readonly look: RoomSummaries['look'];
  /** The room with this link is on screen now, or none. */
  show(link: string | null): void;
  /** One to which somebody else has invited the person. */
  add(room: Parameters<typeof rememberRoom>[1]): void;
  /** The person is in the room. Gives what its people call it. */
  entered(room: OpenRoom): OpenRoomAppearance;
  /** The room's own conversation is on screen, until `shown` ends. `onRead` hears when the person has read on. */
  reads(room: OpenRoom, shown: Life, onRead: () => void): void;
  /** The person is in the room no more, but keeps it in their list. */
  readonly leave: Leaving['leave'];
  /** Leads to the field in which rooms are looked for by name. */
  find(): void;
  isPinned(roomId: string): boolean;
  /** Puts the room above the others, or back among them. */
  pin(roomId: string): void;
  /** Told when a room was. */
  onPinned(listener: () => void): () => void;
  readonly tidyUp: TidyUpRoom;
};

const NOTHING_UNREAD: SummaryWithNews['news']['unread'] = [];
const NOT_PINNED = 'This device could not keep that. Check that its disk has space left, then try again.';

/** A hundred rooms have their first news within seconds, and are drawn a few times meanwhile. */
const TOGETHER_MS = 100;
/** By then it is noted how far somebody has read who looks on. */
const NOTED_AFTER_MS = 2500;

/** So often it is looked whether a room will soon destroy itself. */
const HEADS_UP_SECONDS = 10;

/** The engine's formats for times take longer to load than the whole list, so its first picture goes without them. */
const FORMATS_AFTER_MS = 200;

export function createRoomList(person: Person, page: Page, needs: RoomListNeeds): RoomList {
  const { records, account } = person;
  const { notifications, blocked } = needs;
  const { store, storage, clock, archives, nodes, network, relays, window, stage, showStatus } = page;
  /** Who is in a room needs no watch over it. */
  const entered = new Map<string, OpenRoom>();
  const watchedChats = new Map<string, SavedRoomWatch>();
  let shownLink: string | null = null;
  /** The room whose own conversation is on screen. */
  let readRoom: string | null = null;
  /** The same, if its latest message is in sight. */
  let seenRoom: string | null = null;
  let stopLooking: (() => void) | null = null;
  let rooms: readonly SavedRoom[] = [];
  let pins = pinnedRooms(records);
  const pinned = createListeners('pins');
  /** Take back what the person was told of rooms that will destroy themselves. */
  const warnings = new Map<string, () => void>();
  let stopWaiting: (() => void) | null = null;
  let stopWaitingToRead: (() => void) | null = null;
  let hasFormats = false;
  let knowsBlocked = false;
  /** When the next of the rooms ends, in whole seconds. */
  let nextEnd = Number.POSITIVE_INFINITY;

  const ended = createRoomEnded({ ...page, person });
  const summaries = createRoomSummaries(drawSoon, blocked.known);
  const watches = watchRooms({ clock, open: watch });
  const forgettingOf = (own: PersonStore, pubkey: () => string | null) =>
    createRoomForgetting({
      storage,
      records: own,
      archives: {
        async forgetRoom(roomId) {
          await archives.forgetRoom(roomId);
          await page.largeRecords.forgetAccount(roomId);
        },
      },
      collections: {
        async forget(roomId, participant) {
          await forgetCollections(page.largeRecords, roomId, participant);
          await nodes.forget(participant, roomId);
        },
      },
      clock,
      close,
      account: pubkey,
      relays: relays.choices,
    });
  const forgetting = forgettingOf(records, () => account.remembered?.pubkey ?? null);
  // before the account is asked for its rooms: one that is being forgotten must not go there again
  forgetting.goOn();
  async function forgetRoomData(roomId: string): Promise<void> {
    await forgetting.forgetRoomData(roomId);
    // what was left elsewhere may have to go, too
    destructs.look();
  }
  const savedRooms = followAccount(person, {
    network,
    storage,
    clock,
    archives,
    openPool: () => relays.pool('default'),
    changed: readSoon,
    forgetRoomData,
  });
  const { reading } = savedRooms;
  const destructs = followSelfDestructs(person, page, {
    rooms: savedRooms,
    changed: readSoon,
    forgetting: (own, pubkey) => forgettingOf(own, () => pubkey),
  });
  person.onClose(
    startNodeRoomKeepers({
      records,
      requests: nodes.requests,
      owner: () => account.current?.signer ?? null,
      isListed: (roomId) => rooms.some((room) => room.roomId === roomId),
      entered(roomId) {
        watches.end(roomId);
        readSoon();
      },
    }),
  );
  const forget = createForgetFlow({ person, dialogs: page.dialogs, rooms: savedRooms, say: showStatus });
  const tidyUp = createTidyUpFlow({ window, showStatus, account, rooms: savedRooms, plan: destructs.tidyUpPlan });
  const leaving = createLeaving({ records, clock, life: person, say: showStatus, changed: readSoon });
  const screen = createRoomListScreen({
    element: needs.element,
    seconds: page.seconds,
    actions: {
      open: needs.open,
      forget,
      tidyUp: ({ roomId }) => tidyUp(roomId),
      pin: ({ roomId }) => pin(roomId),
      notifications: ({ roomId }) => notifications.in(roomId),
      dismiss(id) {
        dismissSelfDestructed(store, nowSeconds(clock), id);
        draw();
      },
    },
    timeOfDay: (seconds) => (hasFormats ? formatClock(seconds) : null),
    summary: summaryOf,
    pins: () => pins,
    projects: () => needs.projects.inList,
    selfDestructed: () => recentSelfDestructs(store, nowSeconds(clock)),
    isMuted: notifications.isMuted,
    sync: savedRooms,
  });

  function watch(room: SavedRoom): SavedRoomWatch | null {
    const watched = watchSavedRoom(room, person, page, {
      participant: newcomer,
      blocked,
      changed: drawSoon,
      resaved: readSoon,
      ended,
      knocked: (guest) => knocked(room, guest),
    });
    if (!watched) return null;
    summaries.ask(room.roomId, watched);
    const { participant, keys, watch } = watched;
    if (watched.isPrivate) watchedChats.set(room.roomId, watched);
    const stopReading = reading.follow({ participant, keys, endsAt: room.endsAt, chat: watch.chat });
    return {
      ...watched,
      close() {
        watchedChats.delete(room.roomId);
        stopReading();
        watched.close();
      },
    };
  }

  function warn(room: Pick<RoomNews, 'roomId' | 'title'>, text: string): void {
    warnings.set(room.roomId, needs.willDestruct(room, text));
  }

  function knocked(room: SavedRoom, { participant, name }: NodeAsk): () => void {
    const { roomId } = room;
    const { title = roomTitle(room), nameOf = labelPeople([]) } = newsIn(room)[0] ?? {};
    const who = nameOf(participant, name ?? undefined);
    const text = `${who} wants to join ${title}. Open the room to let them in.`;
    const takeBack = needs.knocked({ roomId, title }, who);
    showStatus({ kind: 'progress', text });
    return () => {
      takeBack();
      showStatus({ kind: 'done', text: '', insteadOf: text });
    };
  }

  /** The room is being forgotten. */
  async function close(roomId: string): Promise<void> {
    warnings.get(roomId)?.();
    watches.end(roomId);
    for (const room of [stage.shown, stage.docked]) if (room?.access?.roomId === roomId) stage.close(room);
    needs.forgetUnsent(roomId);
    readSoon();
    await stage.settled();
  }

  function pin(roomId: string): void {
    try {
      pinRoom(records, roomId, !pins.has(roomId));
    } catch (error) {
      console.warn('A pin could not be kept:', error);
      showStatus({ kind: 'problem', text: NOT_PINNED });
    }
    read();
    pinned.tell();
  }

  /** As whom the person goes into rooms that are new to them. */
  const newcomer = () => account.remembered?.pubkey ?? keptVisitor(records) ?? '';

  const isToBeWatched = (room: SavedRoom) =>
    room.link !== shownLink &&
    !room.left &&
    !leaving.isLeaving(room.roomId) &&
    !room.invited &&
    !entered.has(room.roomId) &&
    !isRoomOver(room, nowSeconds(clock));

  function forgetSummaries(): void {
    watches.close();
    summaries.clear();
  }

  function read(): void {
    stopWaitingToRead?.();
    stopWaitingToRead = null;
    const saved = savedRooms.list();
    rooms = [...saved, ...roomsNotOpened(needs.projects.rooms, saved)];
    const ends = rooms.flatMap((room) => (isRoomOver(room, nowSeconds(clock)) ? [] : (room.endsAt ?? [])));
    nextEnd = Math.min(...ends, Number.POSITIVE_INFINITY);
    pins = pinnedRooms(records);
    // another device of the account may have given them other links
    for (const room of entered.values()) takeListedLink(room);
    draw();
    watches.watch(network.nostr && knowsBlocked ? rooms.filter(isToBeWatched) : []);
  }

  /** Every record has to be unsealed, and changes come in bursts. */
  function readSoon(): void {
    if (person.current()) stopWaitingToRead ??= clock.later(read, TOGETHER_MS);
  }

  /** What the person sees coming is not new to them. */
  function summaryOf(room: SavedRoom): SummaryWithNews | null {
    const summary = summaries.of(room);
    if (!summary?.unread || room.roomId !== seenRoom) return summary;
    // they may look away before it is noted
    stopLooking ??= clock.later(() => {
      stopLooking = null;
      drawSoon();
    }, NOTED_AFTER_MS);
    return { ...summary, unread: 0, news: { ...summary.news, unread: NOTHING_UNREAD } };
  }

  function draw(): void {
    stopWaiting?.();
    stopWaiting = null;
    seenRoom = readRoom && isReadingLatest(needs.viewport, page.attendance) ? readRoom : null;
    screen.draw(rooms, shownLink);
    const news = rooms.flatMap(newsIn);
    needs.onDrawn({ rooms: rooms.length, news, calls: news.flatMap(callIn), isOpen });
  }

  const isOpen = (roomId: string) =>
    entered.has(roomId) || rooms.some((room) => room.roomId === roomId && room.link === shownLink);

  function callIn({ roomId, title, nameOf }: RoomNews): readonly CallNews[] {
    const { watch, participant: reader } = watchedChats.get(roomId) ?? {};
    const [call] = callsAmong(watch?.present() ?? []);
    if (!watch || !call) return [];
    const isAnswered = call.participants.some(({ participant }) => participant === reader);
    return [{ roomId, title, nameOf, call, seconds: watch.secondsOn(call.id), isAnswered }];
  }

  function newsIn(room: SavedRoom): readonly RoomNews[] {
    const summary = !room.left && !isRoomOver(room, nowSeconds(clock)) && summaryOf(room);
    return summary ? [{ roomId: room.roomId, title: summary.name ?? roomTitle(room), ...summary.news }] : [];
  }

  function drawSoon(): void {
    if (person.current()) stopWaiting ??= clock.later(draw, TOGETHER_MS);
  }

  const stopFormats = clock.later(() => {
    hasFormats = true;
    drawSoon();
  }, FORMATS_AFTER_MS);
  const stopWaitingForEnds = page.seconds.listen((now) => {
    if (now >= nextEnd) {
      readSoon();
      destructs.look();
    }
    if (now % HEADS_UP_SECONDS === 0) destructHeadsUp(records, rooms, now, warn);
  });
  const stopListening = network.listen(() => {
    // the connections of all watches have ended with the choice before
    forgetSummaries();
    draw();
    readSoon();
  });
  window.addEventListener('online', savedRooms.wake, { signal: person.signal });
  onRotatedRoom(window, person.signal, (roomId) => {
    watches.endReplaced(roomId);
    readSoon();
  });
  person.onClose(notifications.onChange(drawSoon));
  person.onClose(needs.projects.onChange(readSoon));
  onSavedRoom(window, person.signal, readSoon);
  onForgottenRoom(window, person.signal, (roomId) => {
    if (!loadSavedRoom(records, roomId)) void forgetting.forgottenElsewhere(roomId);
  });
  person.onClose(() => {
    stopFormats();
    stopListening();
    stopWaitingForEnds();
    stopWaiting?.();
    stopWaitingToRead?.();
    stopLooking?.();
    forgetSummaries();
  });
  read();
  void blocked.opened.then(() => {
    knowsBlocked = true;
    readSoon();
  });

  return {
    get rooms() {
      return rooms;
    },
    look: summaries.look,
    show(link) {
      shownLink = link;
      // at once, because the person may have pressed on a row
      draw();
      readSoon();
    },
    add(room) {
      rememberRoom(records, { ...room, invited: true });
      readSoon();
    },
    entered(room) {
      const { session } = room;
      const { roomId } = session;
      entered.set(roomId, room);
      leaving.isBack(roomId);
      room.onClose(() => {
        entered.delete(roomId);
        readSoon();
      });
      savedRooms.entered(room);
      const appearance = followOpenRoomAppearance(room, drawSoon);
      summaries.ask(roomId, summaryOfShownRoom(room, { appearance, name: person.name(), changed: drawSoon }));
      room.on('title', readSoon);
      readSoon();
      return appearance;
    },
    reads({ session }, shown, onRead) {
      const { roomId, chat } = session;
      const needed = { viewport: needs.viewport, clock, attendance: page.attendance };
      const end = noteWhatIsRead(chat, {
        ...needed,
        onRead(at, ids) {
          reading.read(roomId, at, ids);
          const saved = loadSavedRoom(records, roomId);
          rooms = rooms.map((each) => (saved && each.roomId === roomId ? saved : each));
          drawSoon();
          onRead();
        },
        late: () => unreadLate(loadSavedRoom(records, roomId) ?? {}),
        onSeen: (late) => reading.saw(roomId, late),
      });
      readRoom = roomId;
      shown.onClose(() => {
        readRoom = null;
        end();
      });
    },
    leave: leaving.leave,
    find: screen.find,
    isPinned: (roomId) => pins.has(roomId),
    pin,
    onPinned: pinned.add,
    tidyUp,
  };
}
