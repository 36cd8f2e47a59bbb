import { expect, test } from 'vitest';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { keepAdmission } from './kept-admissions.ts';
import { writeSavedRoom } from './saved-room.ts';
import { openAccountRecords } from './take-over-rooms.ts';

const ANN = 'a'.repeat(64);
const roomSecret = new Uint8Array(32).fill(1);
const { roomId } = deriveRoom(roomSecret);

/** A device on which Ann joined a room, while everybody here shared one list. */
function createDevice(): KeyValueStore {
  const device = createMemoryStore();
  const room = { link: 'https://example.com/', openedAt: 1, readAt: 0, readIds: [] };
  writeSavedRoom(device, { roomId, ...room, joinedAs: ANN });
  device.set(`quendle.device.${roomId}`, 'the key of this device');
  device.set(`quendle.pending.${roomId}`, '[{"id":"unsent"}]');
  device.set(`quendle.rotated-room.v1.${roomId}.${ANN}`, 'her access under the new key');
  keepAdmission(device, 'invitation', { roomSecret }, 1);
  return device;
}

test('an account takes its rooms over whole, also when the program ends in between', () => {
  const names = createDevice().keys();
  expect(names).toHaveLength(5);
  for (let last = 0; last <= names.length; last++) {
    const device = createDevice();
    let removed = 0;
    const ending = {
      ...device,
      remove(key: string) {
        if (removed++ === last) throw new Error('The program has ended.');
        device.remove(key);
      },
    };
    if (last < names.length) expect(() => openAccountRecords(ending, ANN)).toThrow('ended');
    const own = openAccountRecords(device, ANN);
    expect(names.filter((name) => own.get(name) === null)).toEqual([]);
    expect(names.filter((name) => device.get(name) !== null)).toEqual([]);
  }
});
