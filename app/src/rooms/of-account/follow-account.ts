import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import type { AccountContext } from '../../account/account-context.ts';
import type { AccountNetwork } from '../../account/network/account-network.ts';
import type { RoomArchives } from '../../archive/archive-streams.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { listRoomRecords, loadSavedRoom, type SavedRoom } from '../../records/saved-room.ts';
import { markRoomRead } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';
import { type AccountRoomSync, startAccountRoomSync } from './account-room-sync.ts';
import { type AccountRooms, createAccountRooms } from './account-rooms.ts';
import type { ReadPositions } from './read-position-record.ts';
import type { ReadPositionSync } from './read-positions.ts';

export type FollowAccountNeeds = {
  readonly account: AccountContext;
  readonly network: AccountNetwork;
  /** Of all who use the device. */
  readonly storage: KeyValueStore;
  /** Of whoever acts here. */
  records(): PersonStore;
  readonly clock: Clock;
  readonly archives: RoomArchives;
  openPool(): Transport;
  /** The list of rooms, or what there is to say about it, is another. */
  changed(): void;
};

/** The rooms of whoever acts at this page, wherever they were opened. */
export interface PersonsRooms {
  /** Newest first. */
  list(): readonly SavedRoom[];
  /** How it stands with the rooms of the account. Null for somebody without one. */
  readonly status: Status | null;
  /** The person is in the room. From now on it follows their account, and so does what they read in it. */
  entered(room: RoomContext): void;
  /** The newest message that the person saw, by the second in which it was sent, with the ids of that second. */
  read(roomId: string, at: number, ids: readonly string[]): void;
  retry(): void;
  /** There may be a connection again. */
  wake(): void;
}

/** The page speaks of a room as a whole. */
const positionsAt = (at: number): ReadPositions => new Map([['', { at }]]);

export function followAccount(needs: FollowAccountNeeds): PersonsRooms {
  const { account, network, storage, clock, archives, changed } = needs;
  let sync: AccountRoomSync | null = null;
  let status: Status | null = null;
  let shown: RoomContext | null = null;

  function accountRooms(): AccountRooms | null {
    const { remembered } = account;
    if (!remembered) return null;
    return createAccountRooms({ storage, records: needs.records(), pubkey: remembered.pubkey, clock, archives });
  }

  function start(): void {
    const { current, busy } = account;
    const rooms = accountRooms();
    if (!current || busy || sync || !rooms) return;
    const records = needs.records();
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
    account.onEnd(stop);
    if (shown?.current()) follow(shown);
  }

  function stop(): void {
    sync?.close();
    sync = null;
    status = null;
  }

  function follow(room: RoomContext): void {
    const { access, joined } = room;
    const saved = access && loadSavedRoom(needs.records(), access.roomId);
    if (!sync || !saved || joined?.session.participant !== account.current?.pubkey) return;
    const { reads, bookmarks } = sync;
    bookmarks.save(saved);
    reads?.follow(deriveRoom(access.secret), positionsAt(saved.readAt), access.endsAt ?? undefined);
    // the others in the room shall not wait for this person's relays
    if (reads) room.onClose(() => void stopReading(reads, saved.roomId));
  }

  async function stopReading(reads: ReadPositionSync, roomId: string): Promise<void> {
    await reads.settle();
    const isBack = shown?.current() && shown.access?.roomId === roomId;
    if (!isBack) reads.forget(roomId);
  }

  account.onChange(() => {
    start();
    changed();
  });
  network.listen(() => {
    stop();
    start();
  });

  return {
    list: () => accountRooms()?.list() ?? listRoomRecords(needs.records()),
    get status() {
      return status;
    },
    entered(room) {
      shown = room;
      follow(room);
    },
    read(roomId, at, ids) {
      if (markRoomRead(needs.records(), roomId, at, ids)) sync?.reads?.note(roomId, positionsAt(at));
    },
    retry: () => sync?.bookmarks.retry(),
    wake: () => sync?.bookmarks.wake(),
  };
}
