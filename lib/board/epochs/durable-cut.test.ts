import { expect, test } from 'vitest';
import { checkDurableCut } from './durable-cut.ts';

const recordId = 'a'.repeat(64);
const [kept, other] = ['1'.repeat(16), '2'.repeat(16)] as const;
const devicePrefixes = new Map([
  [5, kept],
  [6, other],
  [7, other],
]);

type Clocks = readonly (readonly [number, number])[];

/** Checks a document after one of two devices went on. The other one's edits count up to clock 4 of client 6. */
function check(clocks: Clocks, { isRead = true, seen = clocks } = {}) {
  const cut = { epoch: 3, recordId, keep: [kept], sv: [[6, 4]] as const };
  const gapEvidence = isRead ? { recordId, receiverGeneration: 2 } : undefined;
  const held = { docState: new Map(clocks), seen: new Map(seen), devicePrefixes };
  const { status, contaminated, gapped, unknownClients } = checkDurableCut({
    cut,
    ...held,
    receiverGeneration: 2,
    gapEvidence,
  });
  return [status, [...contaminated, ...gapped, ...unknownClients]];
}

test.each<[string, readonly number[], Clocks]>([
  [
    'clean',
    [],
    [
      [5, 9],
      [6, 4],
    ],
  ],
  [
    'gapped',
    [6],
    [
      [5, 9],
      [6, 3],
    ],
  ],
  [
    'contaminated',
    [6, 7],
    [
      [5, 9],
      [6, 5],
      [7, 1],
    ],
  ],
])('%s %j', (status, clients, clocks) => {
  expect(check(clocks)).toEqual([status, clients]);
});

test('missing edits may still come until the epoch was read to its end', () => {
  expect(
    check(
      [
        [5, 9],
        [6, 3],
      ],
      { isRead: false },
    ),
  ).toEqual(['pending', []]);
});

test('edits of unknown writers are no ground to go on', () => {
  expect(check([[6, 4]], { seen: [[8, 1]] })).toEqual(['invalid', [8]]);
});
