import { expect, test } from 'vitest';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { classifyUnlistedClients, derivedClientOwners } from './unlisted-clients.ts';

const heard = (prefix: string, ...posted: readonly number[]) => ({ prefix, posted });

test('whose client ids may be in the document with which an epoch begins', () => {
  const judged = {
    clients: [9, 8, 7, 6, 5, 4, 3, 2],
    listed: new Set([2]),
    known: new Map([
      [2, heard('gone', 3)],
      [3, heard('self', 3)],
      [4, heard('gone', 3)],
      [5, heard('stays', 3)],
      [6, heard('back', 3, 4)],
    ]),
    derived: new Map([
      [7, 'gone'],
      [8, 'stays'],
    ]),
    ownPrefix: 'self',
    target: 4,
    keep: ['stays'],
  };
  expect(classifyUnlistedClients(judged)).toEqual({ contrary: [4, 7], unproven: [9] });
  expect(classifyUnlistedClients({ ...judged, voided: new Set([5]) }).unproven).toEqual([5, 9]);
  // what was written in epochs that this device has never seen, it can't judge
  expect(classifyUnlistedClients({ ...judged, gapFloor: 3 })).toEqual({ contrary: [4], unproven: [] });
});

test('a device is recognised by its ids in however many epochs it has used up all of them', () => {
  const device = 'ab'.repeat(32);
  const owners = derivedClientOwners(BOARD, [device], 1);
  expect([0, 40, 96].map((k) => owners.get(deriveClientId(BOARD, device, k)))).toEqual(Array(3).fill('ab'.repeat(8)));
  expect(owners.size).toBe(97);
});
