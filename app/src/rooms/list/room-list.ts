import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Person } from '../../account/person.ts';
import { formatClock } from '../../conversation/log/message-time.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { Page } from '../../open/page.ts';
import { unreadLate } from '../../records/late-messages.ts';
import { keptVisitor } from '../../records/participant-key.ts';
import { onRotatedRoom } from '../../records/rotated-rooms.ts';
import { isRoomOver, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import { followAccount } from '../of-account/follow-account.ts';
import { followOpenRoomAppearance } from '../room-appearance.ts';
import { noteWhatIsRead } from './read-marks.ts';
import { createRoomSummaries } from './room-summaries.ts';
import { createRoomListScreen } from './show-room-list.ts';
import { summaryOfShownRoom } from './shown-room.ts';
import { watchRooms } from './watch-rooms.ts';
import { type SavedRoomWatch, watchSavedRoom } from './watch-saved-room.ts';

export type RoomListNeeds = {
  /** `rooms` of the page's own markup. */
  readonly element: HTMLElement;
  /** What a conversation is read in. */
  readonly viewport: HTMLElement;
  open(room: Pick<SavedRoom, 'link'> & { readonly title: string }): void;
  /** Told after each drawing. */
  onDrawn(list: { readonly rooms: number; readonly unread: number }): void;
};

/** One person's rooms, what is new in them, and how far the person has read. It ends with them. */
export type RoomList = {
  /** The room with this link is on screen now, or none. */
  show(link: string | null): void;
  /** The person is in the room. */
  entered(room: OpenRoom): void;
};

/** A hundred rooms have their first news within seconds, and are drawn a few times meanwhile. */
const TOGETHER_MS = 100;

/** The engine's formats for times take longer to load than the whole list, so its first picture goes without them. */
const FORMATS_AFTER_MS = 200;

export function createRoomList(person: Person, page: Page, needs: RoomListNeeds): RoomList {
  const { records, account } = person;
  const { store, clock, random, lock, archives, network, relays, window } = page;
  /** Who is in a room needs no watch over it. */
  const entered = new Set<string>();
  let shownLink: string | null = null;
  let rooms: readonly SavedRoom[] = [];
  let stopWaiting: (() => void) | null = null;
  let stopWaitingToRead: (() => void) | null = null;
  let hasFormats = false;
  /** When the next of the rooms ends, in whole seconds. */
  let nextEnd = Number.POSITIVE_INFINITY;

  const ended = createRoomEnded({ ...page, records });
  const summaries = createRoomSummaries(drawSoon);
  const watches = watchRooms({ clock, open: watch });
  const savedRooms = followAccount(person, { ...page, openPool: () => relays.pool('default'), changed: readSoon });
  const { reading } = savedRooms;
  const drawRows = createRoomListScreen({
    ...{ element: needs.element, seconds: page.seconds, open: needs.open },
    timeOfDay: (seconds) => (hasFormats ? formatClock(seconds) : null),
    summary: summaries.of,
    sync: savedRooms,
  });

  function watch(room: SavedRoom): SavedRoomWatch | null {
    const watched = watchSavedRoom(room, {
      ...{ store: records, settings: store, clock, random, lock, relays, archives },
      participant: newcomer,
      name: person.name(),
      changed: drawSoon,
      resaved: readSoon,
      ended,
    });
    if (!watched) return null;
    summaries.ask(room.roomId, watched);
    const { participant, keys, watch } = watched;
    const stopReading = reading.follow({ participant, keys, endsAt: room.endsAt, chat: watch.chat });
    return {
      ...watched,
      close() {
        stopReading();
        watched.close();
      },
    };
  }

  /** As whom the person goes into rooms that are new to them. */
  const newcomer = () => account.remembered?.pubkey ?? keptVisitor(records) ?? '';

  const isToBeWatched = (room: SavedRoom) =>
    room.link !== shownLink && !entered.has(room.roomId) && !isRoomOver(room, nowSeconds(clock));

  function forgetSummaries(): void {
    watches.close();
    summaries.clear();
  }

  function read(): void {
    stopWaitingToRead?.();
    stopWaitingToRead = null;
    rooms = savedRooms.list();
    const ends = rooms.flatMap((room) => (isRoomOver(room, nowSeconds(clock)) ? [] : (room.endsAt ?? [])));
    nextEnd = Math.min(...ends, Number.POSITIVE_INFINITY);
    draw();
    watches.watch(network.nostr ? rooms.filter(isToBeWatched) : []);
  }

  /** Every record has to be unsealed, and changes come in bursts. */
  function readSoon(): void {
    if (person.current()) stopWaitingToRead ??= clock.later(read, TOGETHER_MS);
  }

  function draw(): void {
    stopWaiting?.();
    stopWaiting = null;
    needs.onDrawn({ rooms: rooms.length, unread: drawRows(rooms, shownLink) });
  }

  function drawSoon(): void {
    if (person.current()) stopWaiting ??= clock.later(draw, TOGETHER_MS);
  }

  const stopFormats = clock.later(() => {
    hasFormats = true;
    drawSoon();
  }, FORMATS_AFTER_MS);
  const stopWaitingForEnds = page.seconds.listen((now) => now >= nextEnd && readSoon());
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
  person.onClose(() => {
    stopFormats();
    stopListening();
    stopWaitingForEnds();
    stopWaiting?.();
    stopWaitingToRead?.();
    forgetSummaries();
  });
  read();

  return {
    show(link) {
      shownLink = link;
      // at once, because the person may have pressed on a row
      draw();
      readSoon();
    },
    entered(room) {
      const { session, page } = room;
      const { roomId } = session;
      entered.add(roomId);
      room.onClose(() => {
        entered.delete(roomId);
        readSoon();
      });
      savedRooms.entered(room);
      const appearance = followOpenRoomAppearance(room, drawSoon);
      summaries.ask(roomId, summaryOfShownRoom(room, { appearance, name: person.name(), changed: drawSoon }));
      room.on('title', readSoon);
      const onRead = (at: number, ids: readonly string[]) => {
        reading.read(roomId, at, ids);
        const saved = loadSavedRoom(records, roomId);
        rooms = rooms.map((each) => (saved && each.roomId === roomId ? saved : each));
        drawSoon();
      };
      page.stage.whileShown(room, (shown) =>
        shown.onClose(
          noteWhatIsRead(session.chat, {
            ...{ viewport: needs.viewport, clock, attendance: page.attendance, onRead },
            late: () => unreadLate(loadSavedRoom(records, roomId) ?? {}),
            onSeen: (late) => reading.saw(roomId, late),
          }),
        ),
      );
      readSoon();
    },
  };
}
