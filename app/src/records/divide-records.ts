import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { keepVisitorInRoom, keptVisitor } from './participant-key.ts';
import { unlessSealed } from './records.ts';
import { listRoomRecords, recordOfRoom } from './saved-room.ts';
import {
  createDeviceStore,
  createPersonStore,
  createSharedStore,
  type DeviceStore,
  type PersonStore,
  partsOf,
} from './stores.ts';
import { keysIn, rowOf } from './table.ts';

const DONE = 'quendle.records-divided.v1';

/**
 * Gives each persona their own records, once. Earlier versions kept drafts, names, pictures and file records of rooms in one
 * place for all personas, and one key for all visitors who go in by name alone. It is unknown which of them put a file on a
 * server: they are in the room together, and each may try to delete it.
 */
export function divideRecords(storage: KeyValueStore): void {
  const device = createDeviceStore(storage);
  if (unlessSealed(() => device.get(DONE) !== null, true)) return;
  const shared = createSharedStore(storage);
  const names = shared.keys();
  const sharedRooms = new Map(listRoomRecords(shared).map((room) => [room.roomId, room]));
  const visitor = keptVisitor(shared);
  const divided = new Set<string>();

  for (const account of new Set(storage.keys().map((key) => partsOf(key).account))) {
    if (account === null) continue;
    const own = createPersonStore(storage, account);
    for (const { roomId, joinedAs } of listRoomRecords(own)) {
      for (const name of onceShared(names, roomId, joinedAs)) {
        copyMissing(shared, own, name);
        divided.add(name);
      }
      const participant = joinedAs ?? sharedRooms.get(roomId)?.joinedAs;
      if (visitor !== null && participant === visitor) keepVisitorInRoom(shared, own, roomId);
    }
  }
  for (const name of divided) {
    const isStillShared = keysIn(name).some((key) => names.includes(recordOfRoom(key)));
    if (!isStillShared) shared.remove(name);
  }
  markDivided(device);
}

/** Marks the records as divided, on a device whose first persona begins now. */
export const markDivided = (device: DeviceStore): void => device.set(DONE, '1');

export const copyMissing = (from: PersonStore, to: PersonStore, name: string): void =>
  unlessSealed(() => {
    const text = from.get(name);
    if (text !== null && to.get(name) === null) to.set(name, text);
  }, undefined);

/** The room's records that earlier versions kept for all personas. `writer` is the participant whose drafts are meant. */
const onceShared = (names: readonly string[], roomId: string, writer: string | undefined): readonly string[] =>
  names.filter(
    (name) =>
      name.includes(roomId) && rowOf(name)?.wasShared && keysIn(name).every((key) => key === roomId || key === writer),
  );
