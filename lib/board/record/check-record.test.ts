import { expect, test } from 'vitest';
import { fromHex, toBase64url } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { checkBoardRecord } from './check-record.ts';
import { AUTHORITY, recordBody, signRecord } from './record-fixture.ts';

const keeper = '1b84c5567b126440995d3ed5aaba0565d71e1834604819ff9c17f5e9d5dd078f';
const expected = { authority: AUTHORITY, boardId: BOARD, epoch: 0, created: NOW, outerParticipant: keeper };
const first = recordBody(keeper);
const someId = 'ab'.repeat(32);

const cut = (entries: Iterable<readonly [number, number]>) => toBase64url(encodeCanonicalStateVector(new Map(entries)));
const later = recordBody(keeper, {
  e: 2,
  seq: 7,
  prev: someId,
  mode: 'approve',
  members: [
    { p: keeper, since: NOW, via: 'creator' },
    { p: someId, since: NOW + 60, via: 'approved' },
  ],
  keep: ['0123456789abcdef', '0123456789abcdf0'],
  frozen: { e: 1, sv: toBase64url(fromHex('030500c89bbfd0eb8b8b02ac02fee7daba82f4dd0a80808008')) },
  servers: ['https://files.example/'],
  grace: { relays: ['wss://old.example/'], servers: [], until: NOW + 90 },
});

test('the first record has the same bytes on every device', () => {
  const event = signRecord(first);
  expect(event.content).toHaveLength(431);
  expect(event.id).toBe('c5993d1c38b5e69dd00ad54f5b83bd3038878040eaf9230ea325b5884c9a4558');
  expect(checkBoardRecord(event, expected)).toEqual({ ok: true, value: { event, body: first, frozen: null } });
});

test('the record of a later epoch tells how far the one before counts', () => {
  const event = signRecord(later);
  const frozen = new Map([
    [5, 0],
    [1174685266988488, 300],
    [6042504249390078, 2 ** 24],
  ]);
  const value = { event, body: later, frozen };
  expect(checkBoardRecord(event, { ...expected, epoch: 2 })).toEqual({ ok: true, value });
});

const [creator] = first.members;
const crowd = Array.from({ length: 33 }, (_, index) => ({ ...creator, p: index.toString(16).padStart(64, '0') }));
const devices = Array.from({ length: 129 }, (_, index) => index.toString(16).padStart(16, '0'));

test.each<[string, object | string, Partial<NostrEvent>?]>([
  ['record content too large', 'a'.repeat(32_769)],
  ['invalid record timestamp', first, { created_at: -1 }],
  ['wrong record authority or kind', first, { kind: 1470 }],
  ['record tags exceed bounds', first, { tags: Array.from({ length: 17 }, () => ['t']) }],
  ['record tags exceed bounds', first, { tags: [['t', 'a'.repeat(257)]] }],
  ['malformed record', '{'],
  ['malformed record', '[]'],
  ['record fields invalid', { ...first, more: 1 }],
  ['record fields invalid', { ...first, v: 2 }],
  ['record board or epoch mismatch', { ...first, b: BOARD.replace('0b', '1b') }],
  ['record sequence invalid', { ...first, prev: someId }],
  ['record sequence invalid', { ...first, seq: 1 }],
  ['board creation time changed', { ...first, created: NOW + 1 }],
  ['outer signer is not the keeper', { ...first, keeper: someId }],
  ['unknown membership mode', { ...first, mode: 'open' }],
  ['member bound exceeded', { ...first, members: crowd }],
  ['invalid member', { ...first, members: [{ ...creator, since: -1 }] }],
  ['members unsorted or keeper absent', { ...first, members: crowd.slice(1) }],
  ['members unsorted or keeper absent', { ...first, members: later.members.toReversed() }],
  ['members unsorted or keeper absent', { ...first, members: [creator, creator] }],
  ['invalid carried device set', { ...first, keep: devices }],
  ['invalid carried device set', { ...first, keep: later.keep.toReversed() }],
  ['epoch zero has a frozen cut', { ...first, frozen: later.frozen }],
  ['invalid frozen epoch', { ...later, frozen: null }],
  ['invalid frozen epoch', { ...later, frozen: { ...later.frozen, e: 2 } }],
  ['malformed record', { ...later, frozen: { e: 1, sv: 'AB' } }],
  ['invalid frozen state vector', { ...later, frozen: { e: 1, sv: cut([[1, 2 ** 24 + 1]]) } }],
  [
    'invalid frozen state vector',
    { ...later, frozen: { e: 1, sv: cut(Array.from({ length: 1025 }, (_, id) => [id, 1])) } },
  ],
  ['invitation too large', { ...first, invite: 'é'.repeat(513) }],
  ['malformed record', canonicalJson(first).replace('#x', '#\\ud800')],
  ['invalid endpoints', { ...first, relays: [] }],
  ['invalid endpoints', { ...first, servers: ['https://files.example'] }],
  ['invalid endpoint grace', { ...first, grace: { ...later.grace, until: null } }],
  ['record content is not canonical JSON', JSON.stringify(first)],
])('%s: refused', (reason, body, changes) => {
  const epoch = typeof body === 'object' && 'e' in body ? Number(body.e) : 0;
  expect(checkBoardRecord(signRecord(body, changes), { ...expected, epoch })).toEqual({ ok: false, reason });
});

test('only the authority can sign a record', () => {
  const event = signRecord(first);
  const forged = { ...event, sig: `0${event.sig.slice(1)}` };
  expect(checkBoardRecord(forged, expected)).toEqual({ ok: false, reason: 'record signature does not verify' });
  expect(checkBoardRecord(event, { ...expected, authority: keeper })).toMatchObject({
    reason: 'wrong record authority or kind',
  });
});
