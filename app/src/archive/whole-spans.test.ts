/*
 * Reads spans back through a newly opened instance on the same store, so that the answers come
 * from the stored record.
 */
import { expect, test } from 'vitest';
import { personInMemory } from '../records/records-fixture.ts';
import { createWholeSpans } from './whole-spans.ts';

const ROOM = 'a0'.repeat(32);
const RECORD = `quendle.whole-spans.v1.${ROOM}`;
const SPAN = { from: 100, until: 200, askedAt: 300, isOver: false };
const open = (store = personInMemory()) => createWholeSpans(store, ROOM, () => () => {});

test('what is known stays until the next start, and what is struck out is gone, also when the storage is full', () => {
  const store = personInMemory();
  const spans = open(store);
  spans.set('a', SPAN);
  spans.set('b', { ...SPAN, isOver: true });
  expect(open(store).get('b')).toEqual({ ...SPAN, isOver: true });
  const set = () => {
    throw new Error('Storage is full.');
  };
  // Writing without `a` fails, so the whole record is removed and `b` goes with it. An old record
  // left in place would still vouch for `a`.
  open({ ...store, set }).set('a', null);
  expect([open(store).get('a'), open(store).get('b')]).toEqual([null, null]);
});

// Ranges from text that is no JSON to an entry that lacks only `isOver`.
test.each(['{', '{}', '[null]', '[["a"]]', '[["a",{"from":1,"until":2,"askedAt":3}]]'])(
  'of a damaged record (%s) nothing is believed',
  (text) => {
    const store = personInMemory([[RECORD, text]]);
    expect(open(store).get('a')).toBeNull();
  },
);
