/*
 * Checks retrieveContext against one small collection whose words, sources and one reference are
 * chosen so that matches and links can be worked out by hand. The cases cover ranking, related
 * records, the byte budget and the refusal of bad options.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { type ContextView, retrieveContext, type ViewedRecord } from './retrieve.ts';

const DAY_ONE = 1_767_225_600;
const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
/**
 * Gives 64 characters only for a single digit, which is the length that a context reference needs.
 */
const idOf = (number: number) => String(number).repeat(64);

const fact = (number: number, text: string, source: string, ago: number): ViewedRecord => ({
  id: idOf(number),
  kind: 'fact',
  text,
  source,
  observedAt: DAY_ONE - ago,
  author: publicKeyOf(new Uint8Array(32).fill(1)),
  event: 'e'.repeat(64),
});

/**
 * Only records 1 and 4 share a source, and only record 2 names another one. The records stand
 * oldest first, so an answer with the newest first cannot come from the input order alone.
 */
const garden: ContextView = {
  id: 'c'.repeat(64),
  owner: idOf(1),
  title: 'Garden',
  scope: 'kith',
  room: ROOM,
  epoch: 1,
  head: 'd'.repeat(64),
  revision: 4,
  updatedAt: DAY_ONE,
  uploaded: false,
  records: [
    fact(1, 'The beans go to the south bed', 'Plan of January', 30),
    fact(2, `Rain broke the south fence, see context:${idOf(3)}`, 'Ben', 20),
    fact(3, 'A fence costs 90 euros', 'Shop', 10),
    fact(4, 'Peas follow in March', 'Plan of January', 5),
    fact(5, 'Water is off until April', 'Ann', 0),
  ],
};

const found = (query: string, options = {}) =>
  retrieveContext(garden, { query, ...options }).records.map(({ id, match, via }) => [id[0], match, via?.[0]]);

test('records that match a question come first, then those that are linked with them', () => {
  expect(found('Where do the BEANS go?')).toEqual([
    ['1', 'query', undefined],
    ['4', 'related', '1'],
  ]);
  // Pins the size of the whole JSON answer, so a new or renamed field shows up here.
  expect(retrieveContext(garden, { query: 'Where do the BEANS go?' }).bytesUsed).toBe(1368);
  expect(found('rain')).toEqual([
    ['2', 'query', undefined],
    ['3', 'related', '2'],
  ]);
  // All three are small words, so nothing is left to search for.
  expect(found('what is it')).toEqual([]);
  // Water and march each occur in one record and outweigh fence, which occurs in two. Equal scores
  // go newest first.
  expect(found('fence march water', { includeRelated: false }).map(([id]) => id)).toEqual(['5', '4', '3', '2']);
  // Record 3 was observed exactly at the limit and still counts. Record 2 is older, so it is
  // neither a match nor a related record.
  expect(found('fence', { observedSince: DAY_ONE - 10 })).toEqual([['3', 'query', undefined]]);
});

test('an answer stays within its size, and a smaller record replaces one that is too large', () => {
  const long = fact(6, `fence ${'x'.repeat(1200)}`, 'Notes', 0);
  const view = { ...garden, records: [long, ...garden.records] };
  // The long record scores highest but cannot fit in 1400 bytes, so it is the one omitted.
  const answer = retrieveContext(view, { query: 'fence notes', maxBytes: 1400 });
  expect(answer.records.map(({ id }) => id)).toEqual([idOf(3), idOf(2)]);
  // Characters equal bytes here because the whole answer is ASCII.
  expect(answer.bytesUsed).toBe(JSON.stringify(answer).length);
  expect(answer.omitted).toBe(1);
});

test.each([
  [{ query: ' ' }, 'Provide a context query of 1 to 500 characters.'],
  [{ query: 'x'.repeat(501) }, 'Provide a context query of 1 to 500 characters.'],
  [{ query: 'x', maxBytes: 1023 }, 'Context retrieval budget must be 1024 to 32768 bytes.'],
  [{ query: 'x', maxRecords: 21 }, 'Context retrieval allows 1 to 20 records.'],
  [{ query: 'é'.repeat(500), maxBytes: 1024 }, 'Context retrieval budget is too small for the query and provenance.'],
])('%j is refused', (options, sentence) => {
  expect(() => retrieveContext(garden, options)).toThrow(sentence);
});
