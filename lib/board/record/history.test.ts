import { expect, test } from 'vitest';
import type { BoardRecord, BoardRecordBody } from './check-record.ts';
import { classifyRecordChange, endpointChangeHistory, hasRecordChainGap } from './history.ts';
import { recordBody } from './record-fixture.ts';

const [ann, bob] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];
const body = recordBody(ann, { mode: 'approve' });
const newcomer = { p: bob, since: 5, via: 'approved' as const };

test.each<[string, Partial<BoardRecordBody>]>([
  ['endpoints', { relays: ['wss://other.example/'] }],
  ['membership', { members: [...body.members, newcomer] }],
  ['link-mode', { mode: 'link', invite: 'https://quendle.example/j/#y' }],
  ['members', { members: [newcomer] }],
  ['mode', { mode: 'link' }],
  ['invite', { invite: 'https://quendle.example/j/#y' }],
  ['keep', { keep: ['0'.repeat(16)] }],
  ['seq', { seq: 0 }],
])('the next record can change %s', (what, changes) => {
  const change = classifyRecordChange(body, { ...body, seq: 1, prev: ann, ...changes });
  expect(change.kind === 'unsupported' ? change.field : change.kind).toBe(what);
});

const record = (id: string, changes: Partial<BoardRecordBody>): BoardRecord => ({
  event: { id, created_at: changes.seq ?? 0 } as BoardRecord['event'],
  body: { ...body, ...changes },
  frozen: null,
});

test('a missing record shows, but for those from before this device', () => {
  const [first, second] = [record('0', {}), record('1', { seq: 1, prev: '0' })];
  const closing = record('2', { e: 1, seq: 2, prev: '1' });
  const latest = record('4', { e: 1, seq: 4, prev: '3' });
  expect(hasRecordChainGap([first, second, closing], 0)).toBe(false);
  expect(hasRecordChainGap([second, closing], 0)).toBe(true);
  expect(hasRecordChainGap([closing], 1)).toBe(false);
  expect(hasRecordChainGap([closing, latest], 1)).toBe(true);
});

test('the history tells which relays and servers came and went', () => {
  const relays = (count: number) => [`wss://${count}.example/`];
  const records = Array.from({ length: 21 }, (_, seq) => record(String(seq), { seq, relays: relays(seq) }));
  const rival = record('x', { seq: 20, relays: relays(99) });
  const changes = endpointChangeHistory([rival, ...records].toReversed());
  expect(changes).toHaveLength(32);
  expect(changes.slice(-2)).toEqual([
    { url: 'wss://19.example/', kind: 'relay', op: 'removed', at: 20 },
    { url: 'wss://20.example/', kind: 'relay', op: 'added', at: 20 },
  ]);
});
