import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createDeviceStore, createPersonStore, type DeviceStore, type PersonStore } from './stores.ts';

test('what has no row in the table, or belongs to the other store, cannot be written', () => {
  const storage = createMemoryStore();
  const [device, person] = [createDeviceStore(storage), createPersonStore(storage, 'a'.repeat(64))];
  for (const name of ['quendle.room.1', 'quendle.new.v1']) expect(() => device.set(name, '')).toThrow('No record');
  for (const name of ['quendle.relays.v1', 'quendle.name.v2']) expect(() => person.set(name, '')).toThrow('No record');
  expect(storage.keys()).toEqual([]);

  // @ts-expect-error: records that all people here find are no place for those of one person
  const _settings: DeviceStore = person;
  // @ts-expect-error: records of one person are no place for those that all people here find
  const _rooms: PersonStore = device;
});
