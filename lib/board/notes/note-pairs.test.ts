import { expect, test } from 'vitest';
import { type NotePart, selectNotePair } from './note-pairs.ts';

const part = (eventId: string, createdAt: number, changes: Partial<NotePart> = {}): NotePart => ({
  eventId,
  createdAt,
  receivedAt: createdAt,
  sh: 'aa',
  dg: 'dd',
  i: 0,
  of: 1,
  first: false,
  ...changes,
});

const first = part('first', 10, { first: true });
const half = part('half', 20, { of: 2 });

test.each<[string, NotePart[], NotePart, ReturnType<typeof selectNotePair>]>([
  ['the only one', [], part('a', 10), { first: 'a', latest: ['a'], isComplete: true }],
  ['a newer one', [first, part('b', 20)], part('c', 30), { first: 'first', latest: ['c'], isComplete: true }],
  ['an older one', [first, part('b', 20)], part('c', 15), { first: 'first', latest: ['b'], isComplete: true }],
  [
    'of two with one date, that with the lower hash',
    [first, part('b', 20, { sh: 'bb' })],
    part('c', 20),
    { first: 'first', latest: ['c'], isComplete: true },
  ],
  ['half of one', [first], half, { first: 'first', latest: ['half'], isComplete: false }],
  [
    'the other half',
    [first, half],
    part('rest', 20, { i: 1, of: 2 }),
    { first: 'first', latest: ['half', 'rest'], isComplete: true },
  ],
  [
    'halves that contradict each other',
    [first, half],
    part('rest', 20, { i: 1, of: 2, dg: 'ee' }),
    { first: 'first', latest: [], isComplete: false },
  ],
  ['one half twice', [first, half], part('again', 20, { of: 2 }), { first: 'first', latest: [], isComplete: false }],
])('%s', (_what, existing, candidate, selection) => {
  expect(selectNotePair(existing, candidate)).toEqual(selection);
});
