import { expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import type { StoredQuery } from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { A, B, relayOnClock } from '../relays/relays-fixture.ts';
import { isSealedByMember } from '../wire/check-event.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import type { BoardAnchor } from './anchor.ts';
import { readBoardRecords } from './read-records.ts';
import { AUTHORITY, recordBody, signRecord } from './record-fixture.ts';

const [keeper, member, laterKeeper] = await Promise.all([
  createMember(0, 1, 2, 'record'),
  createMember(0, 4, 5, 'record'),
  createMember(1, 1, 2, 'record'),
]);
const body = recordBody(keeper.person);
const record = signRecord(body);

const send = (rec: NostrEvent, { at = NOW + 60, by = keeper } = {}) => by.send(BOARD_RECORD_KIND, 'r', { rec }, { at });

const anchor: BoardAnchor = {
  boardId: BOARD,
  authority: AUTHORITY,
  created: NOW,
  firstHeldEpoch: 0,
  currentEpoch: 0,
  epochs: [{ keys: keeper.epoch }],
};

const stranger = (event: NostrEvent, created_at: number, index: number): NostrEvent => ({
  ...event,
  // a relay gives what has the same date by its id, so this comes first
  id: `${created_at}${index}`.padStart(64, '0'),
  pubkey: 'ee'.repeat(32),
  created_at,
  ...(index % 2 && { content: 'junk' }),
});

test('records are found behind whatever strangers and members send under their tag', async () => {
  const { relay, relays, settled } = relayOnClock({
    isFromMember: (event) => isSealedByMember(event, keeper.scope.key),
    signers: () => [],
  });
  const sent = send(record);
  relay.take(sent);
  for (let index = 0; index < 1_400; index++) relay.take(stranger(sent, NOW + 70 + index, index));
  for (let index = 0; index < 600; index++) relay.take(stranger(sent, sent.created_at, index));
  for (let index = 0; index < 60; index++) relay.take(send(record, { by: member, at: NOW + 100 + index }));

  const { records, future, sources } = await settled(
    readBoardRecords({ anchor, query: relays.stored, now: NOW + 2_000, keeperKeys: [keeper.subKeyPubkey] }),
  );
  expect(records).toEqual([{ epoch: 0, event: sent, returnedBy: [A] }]);
  expect(future).toEqual([]);
  expect(sources).toEqual([{ epoch: 0, result: { queried: [A], eosed: [A], unavailable: [] } }]);
});

/** Two relays, of which each gives what it holds. */
const stored =
  (held: Readonly<Record<string, readonly NostrEvent[]>>, unavailable: readonly string[] = []): StoredQuery =>
  async ([filter], onEvent) => {
    const [tag] = filter?.['#d'] ?? [];
    for (const [relay, events] of Object.entries(held)) {
      for (const event of events) if (event.tags[0]?.[1] === tag) onEvent(event, relay);
    }
    return { queried: [A, B], eosed: [A, B].filter((relay) => !unavailable.includes(relay)), unavailable };
  };

test('the records of each epoch come with the relays that hold them, and those from ahead apart', async () => {
  const closing = signRecord({ ...body, e: 1, seq: 1, prev: record.id, frozen: { e: 0, sv: 'AA' } });
  const [first, ahead, later] = [send(record), send(record, { at: NOW + 901 }), send(closing, { by: laterKeeper })];
  const epochs = [{ keys: keeper.epoch }, { keys: laterKeeper.epoch, winnerId: record.id, rekeyCreatedAt: NOW }];
  const read = await readBoardRecords({
    anchor: { ...anchor, currentEpoch: 1, epochs },
    query: stored({ [A]: [first, later], [B]: [ahead, first] }),
    now: NOW + 600,
  });
  expect(read.records).toEqual([
    { epoch: 1, event: later, returnedBy: [A] },
    { epoch: 0, event: first, returnedBy: [A, B] },
  ]);
  expect(read.future).toEqual([{ epoch: 0, event: ahead, returnedBy: [B] }]);
  expect(read.sources.map(({ epoch }) => epoch)).toEqual([1, 0]);
});

test('a silent relay keeps no device from reading the others', async () => {
  const read = await readBoardRecords({ anchor, query: stored({ [A]: [send(record)] }, [B]), now: NOW + 60 });
  expect(read.records).toHaveLength(1);
});

test.each<[string, StoredQuery, Partial<BoardAnchor>?]>([
  ['stored query lacks a real EOSE', stored({}, [A, B])],
  [
    'Authenticated board record is unsupported: record fields invalid',
    stored({ [A]: [send(signRecord({ ...body, v: 2 }))] }),
  ],
  ['invalid durable receiver anchor', stored({}), { authority: '' }],
  ['invalid durable epoch anchor', stored({}), { epochs: [{ keys: keeper.epoch }, { keys: keeper.epoch }] }],
  ['invalid durable epoch anchor', stored({}), { currentEpoch: 1, epochs: [{ keys: laterKeeper.epoch }] }],
  ['anchor endpoints are missing', stored({}), { currentEpoch: 1 }],
])('%s', async (problem, query, changes) => {
  await expect(readBoardRecords({ anchor: { ...anchor, ...changes }, query, now: NOW + 60 })).rejects.toThrow(problem);
});

test('a member can neither make up a record nor stop the others from reading', async () => {
  const ownWords = { ...signRecord({ ...body, v: 2, keeper: member.person }), sig: record.sig };
  const query = stored({ [A]: [ownWords, record].map((rec) => send(rec, { by: member })) });
  expect((await readBoardRecords({ anchor, query, now: NOW + 60 })).records).toEqual([]);
});
