import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { JoinedRoom, RoomContext } from '../open/room-context.ts';
import { keptVisitor } from '../records/participant-key.ts';
import { loadSavedRoom, type SavedRoom } from '../records/saved-room.ts';
import type { PersonStore } from '../records/stores.ts';
import { noteWhatIsRead } from '../rooms/list/read-marks.ts';
import { createRoomSummaries } from '../rooms/list/room-summaries.ts';
import { createRoomList } from '../rooms/list/show-room-list.ts';
import { summaryOfShownRoom } from '../rooms/list/shown-room.ts';
import { watchRooms } from '../rooms/list/watch-rooms.ts';
import { type SavedRoomWatch, watchSavedRoom } from '../rooms/list/watch-saved-room.ts';
import { followAccount } from '../rooms/of-account/follow-account.ts';
import { drawStart } from '../shell/start-view.tsx';
import type { ConnectedPerson } from './connect-person.ts';
import type { ConnectedWaysIn } from './connect-ways-in.ts';
import { byId } from './page-elements.ts';
import type { PageWorld } from './page-world.ts';

export type ConnectedRoomList = {
  /** The person is in the room. */
  entered(room: RoomContext, joined: JoinedRoom): void;
  /** The room on screen is another, or somebody else acts here. */
  update(): void;
};

/** A hundred rooms have their first news within seconds, and are drawn a few times meanwhile. */
const TOGETHER_MS = 100;

/** The person's rooms, what is new in them, and how far the person has read. */
export function connectRoomList(
  world: PageWorld,
  { person, network, relays }: ConnectedPerson,
  { rooms: waysIn }: ConnectedWaysIn,
): ConnectedRoomList {
  const { storage, store, clock, lock, archives, window, stage } = world;
  const summaries = createRoomSummaries(drawSoon);
  const watches = watchRooms({ clock, open });
  const savedRooms = followAccount({
    storage,
    network,
    clock,
    archives,
    account: person.account,
    records: person.records,
    openPool: () => relays.pool('default'),
    changed: readSoon,
  });
  const drawRows = createRoomList({
    element: byId('rooms'),
    clock,
    summary: summaries.of,
    open: ({ link, title }) => waysIn().open(link, title),
    sync: savedRooms,
  });

  let rooms: readonly SavedRoom[] = [];
  /** Whose rooms these are. Null before they were read. */
  let readFrom: PersonStore | null = null;
  let unread = 0;
  let stopWaiting: (() => void) | null = null;
  let stopWaitingToRead: (() => void) | null = null;

  function open(room: SavedRoom): SavedRoomWatch | null {
    const watched = watchSavedRoom(room, {
      ...{ store: person.records(), settings: store, clock, random: Math.random, lock, relays, archives },
      participant: newcomer,
      name: person.name(),
      changed: drawSoon,
      ended: readSoon,
    });
    if (watched) summaries.ask(room.roomId, watched);
    return watched;
  }

  /** As whom the person goes into rooms that are new to them. */
  const newcomer = () => person.account.remembered?.pubkey ?? keptVisitor(person.records()) ?? '';

  const isToBeWatched = ({ link, endedAt, endsAt = Number.POSITIVE_INFINITY }: SavedRoom) =>
    link !== stage.shown?.link && endedAt === undefined && endsAt > nowSeconds(clock);

  function forgetNews(): void {
    watches.close();
    summaries.clear();
  }

  function update(): void {
    if (readFrom !== person.records()) {
      read();
      return;
    }
    // at once, because the person may have pressed on a row
    draw();
    readSoon();
  }

  function read(): void {
    stopWaitingToRead?.();
    stopWaitingToRead = null;
    if (readFrom !== person.records()) forgetNews();
    readFrom = person.records();
    rooms = savedRooms.list();
    draw();
    watches.watch(network.nostr ? rooms.filter(isToBeWatched) : []);
  }

  /** Every record has to be unsealed, and changes come in bursts. */
  function readSoon(): void {
    stopWaitingToRead ??= clock.later(read, TOGETHER_MS);
  }

  function draw(): void {
    stopWaiting?.();
    stopWaiting = null;
    const before = unread;
    unread = drawRows(rooms, stage.shown?.link ?? null);
    if (unread !== before) world.unreadChanged(unread);
    drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, rooms.length > 0);
  }

  function drawSoon(): void {
    stopWaiting ??= clock.later(draw, TOGETHER_MS);
  }

  network.listen(() => {
    // the connections of all watches have ended with the choice before
    forgetNews();
    update();
  });
  window.addEventListener('online', savedRooms.wake);

  return {
    update,
    entered(room, joined) {
      const { roomId, chat } = joined.session;
      savedRooms.entered(room);
      const needs = { store: person.records(), clock, random: Math.random, name: person.name(), changed: drawSoon };
      summaries.ask(roomId, summaryOfShownRoom(room, joined, needs));
      room.on('title', readSoon);
      const onRead = (at: number, ids: readonly string[]) => {
        savedRooms.read(roomId, at, ids);
        const saved = loadSavedRoom(person.records(), roomId);
        rooms = rooms.map((each) => (saved && each.roomId === roomId ? saved : each));
        drawSoon();
      };
      room.onClose(noteWhatIsRead(chat, { viewport: byId('chatViewport'), clock, onRead }));
      readSoon();
    },
  };
}
