/*
 * Checks that giving an account its own records can be cut off halfway and then done again without
 * losing the name. A wrapper around the memory store fails at one write, and a second run works on
 * what the first one left there.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { personName } from '../records/person-name.ts';
import { createOwnRecords } from './own-records.ts';

test('a program that ends while an account gets its own records loses nothing of it', () => {
  const device = createMemoryStore([['quendle.name', 'Ada']]);
  const account = { remembered: { pubkey: 'ab'.repeat(32) } } as Parameters<typeof createOwnRecords>[1];
  let writes = 0;
  const failing = {
    ...device,
    // The first write reaches the device. The second throws before it stores anything, as if the
    // program had ended between the two.
    set(key: string, text: string) {
      if (++writes === 2) throw new Error('The program has ended');
      device.set(key, text);
    },
  };
  expect(() => createOwnRecords(failing, account).makePersonal()).toThrow('The program has ended');
  // A new object on the same device stands for the next start: it shares only what was written.
  const records = createOwnRecords(device, account);
  records.makePersonal();
  expect(personName(records.current(), 'ab'.repeat(32))).toBe('Ada');
});
