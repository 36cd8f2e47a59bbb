import { expect, test } from 'vitest';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import type { BoardRecord, BoardRecordBody } from './check-record.ts';
import { resolveRecordChain } from './record-chain.ts';
import { AUTHORITY, recordBody, signRecord } from './record-fixture.ts';

const [ann, bob, cid] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const people = (...keys: string[]) => keys.map((p) => ({ p, since: NOW, via: 'link' as const }));

function record(body: BoardRecordBody): BoardRecord {
  return { event: signRecord(body), body, frozen: null };
}

/** What the keeper writes after that record, where the test doesn't change it. */
const after = ({ event, body }: BoardRecord, changes: Partial<BoardRecordBody> = {}) =>
  record({ ...body, seq: body.seq + 1, prev: event.id, ...changes });

const resolve = (records: readonly BoardRecord[], epoch: number) =>
  resolveRecordChain(records, { boardId: BOARD, authority: AUTHORITY, epoch });

const first = record(recordBody(ann));
const second = after(first, { members: people(ann, bob) });
/** Bob was removed. */
const closing = after(second, { e: 1, members: people(ann), keep: ['0'.repeat(16)], frozen: { e: 0, sv: 'AA' } });
const latest = after(closing, { members: people(ann, cid) });
const chain = [first, second, closing, latest];

test('each epoch has a first record and one that holds, in whatever order they came', () => {
  const foreign = { ...after(latest, { mode: 'approve' }), event: { ...latest.event, id: ann, pubkey: ann } };
  for (const records of [chain, [foreign, ...chain.toReversed(), ...chain]]) {
    expect(resolve(records, 0)).toEqual({ closing: first, current: second, valid: [first, second], invalidIds: [] });
    expect(resolve(records, 1)).toEqual({ closing, current: latest, valid: [closing, latest], invalidIds: [] });
  }
  expect(resolve([latest], 1)).toMatchObject({ closing: latest, current: latest });
  expect(resolve(chain, 2)).toEqual({ closing: undefined, current: undefined, valid: [], invalidIds: [] });
});

test('the record with the lower id holds when two were written at the same time', () => {
  const rivals = [bob, cid].map((person) => after(first, { members: people(ann, person) }));
  const [winner, loser] = rivals.toSorted((a, b) => (a.event.id < b.event.id ? -1 : 1)) as [BoardRecord, BoardRecord];
  for (const order of [rivals, rivals.toReversed()]) {
    expect(resolve([...order, first], 0)).toMatchObject({ current: winner, valid: [first, winner, loser] });
  }
  // the next writer has to bring both together
  const united = after(loser, { members: people(ann, bob, cid) });
  const onlyOwn = after(loser, { mode: 'approve' });
  const { current, invalidIds } = resolve([first, ...rivals, united, onlyOwn], 0);
  expect([current, invalidIds]).toEqual([united, [onlyOwn.event.id]]);
});

test.each([
  ['keeps other devices than the epoch began with', after(latest, { keep: [] })],
  ['has another cut', after(latest, { frozen: { e: 0, sv: 'AQUA' } })],
  ['drops a member', after(latest, { members: people(ann) })],
  ['leaves out a place', after(latest, { seq: 9 })],
  ['follows nothing that is known, though others do', after(latest, { prev: bob })],
  ['goes back to the epoch before', after(latest, { e: 0, members: people(ann, bob), keep: [], frozen: null })],
])('a record that %s is invalid, and so is what follows it', (_what, bad) => {
  const next = after(bad, { mode: 'approve' });
  const { e } = bad.body;
  const { current, invalidIds } = resolve([...chain, bad, next], e);
  expect(current).toBe(e === 0 ? second : latest);
  expect(invalidIds).toEqual([bad.event.id, next.event.id]);
});
