import { expect, test } from 'vitest';
import { NOW } from '../wire/wire-fixture.ts';
import { boardCalled, createAuthor, OTHER, RELAY, storedOn } from './snapshot-fixture.ts';
import { boundedStoredQuery } from './stored-events.ts';

const author = await createAuthor();
const events = [1, 2, 3].flatMap((at) => author.sendInline(boardCalled(`${at}`), NOW - at));
const [first] = events;
type Held = Parameters<typeof storedOn>[0];

const ask = (held: Held, { relays = Object.keys(held), cap = 3, maxBytes = 10_000 } = {}) =>
  boundedStoredQuery({ relays, query: storedOn(held), filter: {}, cap, maxBytes });

test('everything that all relays hold is read, but for what no board sends', async () => {
  const odd = first && { ...first, tags: [['x'.repeat(300)]] };
  const { events: read } = await ask({ [RELAY]: [...events, ...(odd ? [odd] : [])] });
  expect(read).toEqual(events.map((event) => ({ event, relays: [RELAY] })));
});

test.each<[string, Held, Parameters<typeof ask>[1]?]>([
  ['stored query exceeds its bound', { [RELAY]: events, [OTHER]: events.slice(1) }],
  ['stored query exceeds its bound', { [RELAY]: events }, { relays: [OTHER] }],
  ['stored query exceeds its byte bound', { [RELAY]: events }, { maxBytes: 5000 }],
  ['stored query lacks EOSE', { [RELAY]: events, [OTHER]: null }],
  ['stored query lacks EOSE', { [RELAY]: events }, { relays: [RELAY, OTHER] }],
])('an incomplete answer counts as no answer: %s', async (reason, held, bounds) => {
  await expect(ask(held, bounds)).rejects.toMatchObject({ name: 'SnapshotWireError', reason });
});
