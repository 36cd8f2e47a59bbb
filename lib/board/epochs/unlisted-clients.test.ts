import { expect, test } from 'vitest';
import { classifyUnlistedClients } from './unlisted-clients.ts';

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
