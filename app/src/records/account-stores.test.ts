/*
 * Checks on one store in memory that two accounts' views keep their records apart from each other
 * and from the device's own.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { accountRoomStore, accountStore } from './account-stores.ts';

test('accounts share a device without seeing each other’s records', () => {
  const device = createMemoryStore([['quendle.room.1', 'nobody’s']]);
  const [ann, ben] = [accountStore(device, 'a1'), accountStore(device, 'b2')];
  const rooms = accountRoomStore(device, 'a1');
  ann.set('quendle.room.1', 'Ann’s');
  ann.set('quendle.name', 'Ann');
  rooms.set('quendle.invitation-owner.v1.2', 'shared');

  expect([ann.get('quendle.room.1'), ben.get('quendle.room.1'), rooms.get('quendle.room.1')]).toEqual([
    'Ann’s',
    null,
    'Ann’s',
  ]);
  // To `rooms` only room records are the account's own: its invitation owner went to the device
  // without a prefix, and Ann's name stays hidden from it.
  expect([ben.keys(), rooms.keys()]).toEqual([[], ['quendle.room.1', 'quendle.invitation-owner.v1.2']]);
  ann.remove('quendle.room.1');
  expect(device.get('quendle.room.1')).toBe('nobody’s');
});
