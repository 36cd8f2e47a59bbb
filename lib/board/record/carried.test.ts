import { expect, test } from 'vitest';
import { type CarriedProblem, checkCarriedDevices } from './carried.ts';

const members = ['a', 'b', 'c'].map((p) => ({ p, since: 0, via: 'link' as const }));
const devices = (count: number) => Array.from({ length: count }, (_, index) => `d${index}`);
const ownedInTurn = (count: number) =>
  new Map(devices(count).map((device, index) => [device, ['abc'[index % 3] ?? '']]));

test.each<
  [string, number, Map<string, string[]>, whenComplete: CarriedProblem | null, otherwise: CarriedProblem | null]
>([
  ['four devices each', 12, ownedInTurn(12), null, null],
  ['one more than that', 13, ownedInTurn(13), 'carried-bound', 'carried-bound'],
  [
    'five devices of one',
    5,
    new Map(devices(5).map((device) => [device, ['a']])),
    'carried-per-member',
    'carried-per-member',
  ],
  ['a device that nobody has', 1, new Map(), 'carried-unattributed', null],
  ['a device of somebody who has gone', 1, new Map([['d0', ['x']]]), 'carried-non-member', 'carried-non-member'],
  [
    'two devices that begin alike, one of somebody who has gone',
    1,
    new Map([['d0', ['a', 'x']]]),
    'carried-non-member',
    null,
  ],
])('an epoch can go on with %s or not', (_what, count, owners, whenComplete, otherwise) => {
  const record = { members, keep: devices(count) };
  expect(checkCarriedDevices(record, { owners, complete: true })).toBe(whenComplete);
  expect(checkCarriedDevices(record, { owners, complete: false })).toBe(otherwise);
});
