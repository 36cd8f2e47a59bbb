import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { followAccount } from '../account-rooms/follow-account.ts';
import type { JoinedRoom, RoomContext } from '../room/state/room-context.ts';
import { createNewsBook } from '../room-list/news-book.ts';
import { noteWhatIsRead } from '../room-list/read-marks.ts';
import { createRoomList } from '../room-list/show-room-list.ts';
import { newsOfShownRoom } from '../room-list/shown-room.ts';
import { watchRooms } from '../room-list/watch-rooms.ts';
import { type SavedRoomWatch, watchSavedRoom } from '../room-list/watch-saved-room.ts';
import { keptParticipantKey } from '../room-records/participant-key.ts';
import type { SavedRoom } from '../room-records/saved-room.ts';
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
const DRAW_TOGETHER_MS = 100;

/** The person's rooms, what is new in them, and how far the person has read. */
export function connectRoomList(
  world: PageWorld,
  { person, network, relays }: ConnectedPerson,
  { rooms: waysIn }: ConnectedWaysIn,
): ConnectedRoomList {
  const { store, clock, lock, archives, window, stage } = world;
  const book = createNewsBook(drawSoon);
  const watches = watchRooms({ clock, open });
  const savedRooms = followAccount({
    store,
    network,
    clock,
    archives,
    account: person.account,
    records: person.records,
    openPool: () => relays.pool('default'),
    changed: () => update(),
  });
  const drawRows = createRoomList({
    element: byId('rooms'),
    clock,
    news: book.of,
    open: ({ link, title }) => waysIn().open(link, title),
    sync: savedRooms,
  });

  let rooms: readonly SavedRoom[] = [];
  let watchedBy = person.records();
  let unread = 0;
  let stopWaiting: (() => void) | null = null;

  function open(room: SavedRoom): SavedRoomWatch | null {
    const records = person.records();
    const visitor = keptParticipantKey(records);
    const watched = watchSavedRoom(room, {
      ...{ store: records, settings: store, clock, random: Math.random, lock, relays, archives },
      participant: person.account.remembered?.pubkey ?? (visitor ? publicKeyOf(visitor) : ''),
      name: person.name(),
      changed: drawSoon,
      ended: update,
    });
    if (watched) book.ask(room.roomId, watched);
    return watched;
  }

  const isToBeWatched = ({ link, endedAt, endsAt = Number.POSITIVE_INFINITY }: SavedRoom) =>
    link !== stage.shown?.link && endedAt === undefined && endsAt > nowSeconds(clock);

  function forgetNews(): void {
    watches.close();
    book.clear();
  }

  function update(): void {
    if (watchedBy !== person.records()) forgetNews();
    watchedBy = person.records();
    rooms = savedRooms.list();
    draw();
    watches.watch(network.nostr ? rooms.filter(isToBeWatched) : []);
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
    stopWaiting ??= clock.later(draw, DRAW_TOGETHER_MS);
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
      const news = { store: person.records(), clock, random: Math.random, name: person.name(), changed: drawSoon };
      book.ask(roomId, newsOfShownRoom(room, joined, news));
      room.on('title', update);
      const onRead = (at: number, ids: readonly string[]) => {
        savedRooms.read(roomId, at, ids);
        update();
      };
      room.onClose(noteWhatIsRead(chat, { viewport: byId('chatViewport'), clock, onRead }));
      update();
    },
  };
}
