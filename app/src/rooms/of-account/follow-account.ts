import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { roomOfPerson } from '../../records/last-in-room.ts';
import { countLostRooms, listRoomRecords, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import type { Status } from '../../shell/status-line.ts';
import { type AccountRoomSync, startAccountRoomSync } from './account-room-sync.ts';
import { type AccountRooms, createAccountRooms } from './account-rooms.ts';
import { BookmarkStore } from './bookmark-store.ts';
import { buryRoom } from './bury-room.ts';
import { createReading, type Reading } from './follow-reading.ts';

export type FollowAccountNeeds = Pick<Page, 'network' | 'storage' | 'clock' | 'archives'> & {
  /** Removes what this device has of a room. */
  forgetRoomData(roomId: string): Promise<void>;
  openPool(): Transport;
  /** Called when the list of rooms has changed, or what there is to say about it. */
  changed(): void;
};

/** A person's rooms, wherever they were opened. */
export interface PersonsRooms {
  /** Knows how far the person has read in the rooms. */
  readonly reading: Pick<Reading, 'follow' | 'read' | 'saw'>;
  /** The rooms, newest first. */
  list(): readonly SavedRoom[];
  /** How many rooms were missing when the list was read last, because this device cannot read what it kept of them. */
  readonly lost: number;
  /** The state of the rooms that follow the account. Null for a person without one. */
  readonly status: Status | null;
  /** Makes a room that the person is in follow their account. */
  entered(room: RoomContext): void;
  /** Whether the room follows the account, as far as this device has heard. */
  isOnAccount(roomId: string): boolean;
  /** Takes the room from this device and, while the person is signed in, from all others. */
  forget(roomId: string): void;
  /** Keeps a room that is gone for all its members from coming back with the account. */
  bury(roomId: string): void;
  retry(): void;
  /** Tries again at once, because there may be a connection again. */
  wake(): void;
}

export function followAccount(person: Person, needs: FollowAccountNeeds): PersonsRooms {
  const { account, records } = person;
  const { network, storage, clock, archives, changed, forgetRoomData } = needs;
  /** The rooms that the person is in. */
  const entered = new Set<RoomContext>();
  let sync: AccountRoomSync | null = null;
  let status: Status | null = null;
  let lost = 0;
  const reading = createReading({
    clock,
    recordsOf: (roomId) => accountRooms()?.recordsOf(roomId) ?? records,
    kept: archives.flushed,
    changed,
  });

  function accountRooms(): AccountRooms | null {
    const { remembered } = account;
    if (!remembered) return null;
    return createAccountRooms({ storage, records, pubkey: remembered.pubkey, clock, forgetRoomData });
  }

  const roomsOfGuest = () =>
    listRoomRecords(records).map((room) => roomOfPerson(records, null, room, { now: nowSeconds(clock) }));

  function start(): void {
    const { current, busy } = account;
    const rooms = accountRooms();
    if (!current || busy || sync || !rooms) return;
    sync = startAccountRoomSync({
      account: current,
      network,
      records,
      clock,
      rooms,
      changed,
      openPool: needs.openPool,
      say(next) {
        status = next;
        changed();
      },
      onRead: reading.heard,
    });
    account.life.onClose(stop);
    for (const room of entered) follow(room);
    reading.connect(sync.reads && { account: current.pubkey, reads: sync.reads });
  }

  function stop(): void {
    sync?.close();
    sync = null;
    reading.connect(null);
    status = null;
  }

  /** Saves the room for the account. Gives its record, when the person is in it with the account that is followed here. */
  function save({ access, joined }: RoomContext): SavedRoom | null {
    const saved = access && loadSavedRoom(records, access.roomId);
    if (!sync || !saved || joined?.session.participant !== account.current?.pubkey) return null;
    sync.bookmarks.save(saved);
    return loadSavedRoom(records, saved.roomId);
  }

  function follow(room: RoomContext): void {
    const saved = save(room);
    // in a room that is new here, the account may know a newer name than the link
    if (saved?.name) room.rename(roomTitle(saved));
  }

  /** The account's bookmarks as this device last heard of them. */
  const bookmarks = () => account.remembered && new BookmarkStore(records, account.remembered.pubkey);

  const endings = [
    account.onChange(() => {
      start();
      changed();
    }),
    network.listen(() => {
      stop();
      start();
    }),
    stop,
  ];
  for (const end of endings) person.onClose(end);
  start();

  return {
    reading,
    list() {
      const rooms = accountRooms()?.list() ?? roomsOfGuest();
      lost = countLostRooms(records, rooms);
      return rooms;
    },
    get lost() {
      return lost;
    },
    get status() {
      return status;
    },
    entered(room) {
      entered.add(room);
      room.onClose(() => entered.delete(room));
      // its members may give the room another name, and the person another link
      room.on('title', () => save(room));
      room.on('link', () => save(room));
      // the account's other computers may be the next to let guests in
      room.on('owner', () => save(room));
      follow(room);
      const { access, joined } = room;
      if (!access || !joined) return;
      const { participant, chat } = joined.session;
      const endsAt = access.endsAt ?? undefined;
      const isQuiet = access.policy?.quiet;
      room.onClose(reading.follow({ keys: deriveRoom(access.secret), participant, endsAt, chat, isQuiet }));
    },
    isOnAccount: (roomId) => Boolean(bookmarks()?.value(roomId)?.room),
    forget(roomId) {
      const known = sync ? null : bookmarks();
      if (known?.value(roomId)?.room) known.forget(roomId);
      sync?.bookmarks.remove(roomId);
      // the data also goes where another person had joined the room, in the list that all share
      void forgetRoomData(roomId);
    },
    bury(roomId) {
      // the read position goes first, or it would be sent anew as soon as relays had lost it
      sync?.reads?.forget(roomId);
      if (sync && bookmarks()?.value(roomId)?.room) sync.bookmarks.remove(roomId);
      buryRoom(records, roomId, clock.nowMs());
    },
    retry: () => sync?.bookmarks.retry(),
    wake: () => sync?.bookmarks.wake(),
  };
}
