import type { Transport } from '../../../../lib/nostr/transport.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { Person } from '../../account/person.ts';
import type { Page } from '../../open/page.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { countLostRooms, listRoomRecords, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { markRoomRead } from '../../records/saved-rooms.ts';
import type { Status } from '../../shell/status-line.ts';
import { type AccountRoomSync, startAccountRoomSync } from './account-room-sync.ts';
import { type AccountRooms, createAccountRooms } from './account-rooms.ts';
import { BookmarkStore } from './bookmark-store.ts';
import type { ReadPositions } from './read-position-record.ts';
import type { ReadPositionSync } from './read-positions.ts';

export type FollowAccountNeeds = Pick<Page, 'network' | 'storage' | 'clock'> & {
  /** Removes what this device has of a room. */
  forgetRoomData(roomId: string): Promise<void>;
  openPool(): Transport;
  /** The list of rooms, or what there is to say about it, is another. */
  changed(): void;
};

/** A person's rooms, wherever they were opened. */
export interface PersonsRooms {
  /** Newest first. */
  list(): readonly SavedRoom[];
  /** How many rooms were missing in the list the last time, because this device cannot read what it kept of them. */
  readonly lost: number;
  /** How it stands with the rooms of the account. Null for somebody without one. */
  readonly status: Status | null;
  /** The person is in the room. From now on it follows their account, and so does what they read in it. */
  entered(room: RoomContext): void;
  /** The newest message that the person saw, by the second in which it was sent, with the ids of that second. */
  read(roomId: string, at: number, ids: readonly string[]): void;
  /** Whether the room follows the account, as far as this device has heard. */
  isOnAccount(roomId: string): boolean;
  /** Takes the room from this device and, while the person is signed in, from all others. */
  forget(roomId: string): void;
  retry(): void;
  /** There may be a connection again. */
  wake(): void;
}

/** The page speaks of a room as a whole. */
const positionsAt = (at: number): ReadPositions => new Map([['', { at }]]);

export function followAccount(person: Person, needs: FollowAccountNeeds): PersonsRooms {
  const { account, records } = person;
  const { network, storage, clock, changed, forgetRoomData } = needs;
  /** Those that the person is in. */
  const entered = new Set<RoomContext>();
  let sync: AccountRoomSync | null = null;
  let status: Status | null = null;
  let lost = 0;

  function accountRooms(): AccountRooms | null {
    const { remembered } = account;
    if (!remembered) return null;
    return createAccountRooms({ storage, records, pubkey: remembered.pubkey, clock, forgetRoomData });
  }

  function start(): void {
    const { current, busy } = account;
    const rooms = accountRooms();
    if (!current || busy || sync || !rooms) return;
    sync = startAccountRoomSync({
      ...{ account: current, network, records, clock, rooms, changed },
      openPool: needs.openPool,
      say(next) {
        status = next;
        changed();
      },
      onRead(roomId, positions) {
        markRoomRead(records, roomId, positions.get('')?.at ?? 0);
        changed();
      },
    });
    account.life.onClose(stop);
    for (const room of entered) follow(room);
  }

  function stop(): void {
    sync?.close();
    sync = null;
    status = null;
  }

  /** Gives the saved room, when the person is in it with the account that is followed here. */
  function save({ access, joined }: RoomContext): SavedRoom | null {
    const saved = access && loadSavedRoom(records, access.roomId);
    if (!sync || !saved || joined?.session.participant !== account.current?.pubkey) return null;
    sync.bookmarks.save(saved);
    return loadSavedRoom(records, saved.roomId);
  }

  function follow(room: RoomContext): void {
    const { access } = room;
    const saved = save(room);
    if (!sync || !access || !saved) return;
    // in a room that is new here, the account may know a newer name than the link
    if (saved.name) room.rename(saved.name);
    const { reads } = sync;
    reads?.follow(deriveRoom(access.secret), positionsAt(saved.readAt), access.endsAt ?? undefined);
    // the others in the room shall not wait for this person's relays
    if (reads) room.onClose(() => void stopReading(reads, saved.roomId));
  }

  async function stopReading(reads: ReadPositionSync, roomId: string): Promise<void> {
    await reads.settle();
    const isBack = [...entered].some(({ access }) => access?.roomId === roomId);
    if (!isBack) reads.forget(roomId);
  }

  /** As this device last heard of them. */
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
    list() {
      const rooms = accountRooms()?.list() ?? listRoomRecords(records);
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
      // its people have given it another name, or the person another link
      room.on('title', () => save(room));
      room.on('link', () => save(room));
      follow(room);
    },
    read(roomId, at, ids) {
      if (markRoomRead(records, roomId, at, ids)) sync?.reads?.note(roomId, positionsAt(at));
    },
    isOnAccount: (roomId) => Boolean(bookmarks()?.value(roomId)?.room),
    forget(roomId) {
      const known = sync ? null : bookmarks();
      if (known?.value(roomId)?.room) known.forget(roomId);
      sync?.bookmarks.remove(roomId);
      // also where somebody else had joined it, in the list that all share
      void forgetRoomData(roomId);
    },
    retry: () => sync?.bookmarks.retry(),
    wake: () => sync?.bookmarks.wake(),
  };
}
