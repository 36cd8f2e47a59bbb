import { expect, test } from 'vitest';
import { fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { newSecretKey } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { updatePayload } from './build-payloads.ts';
import { checkBoardEvent, type ExpectedBoardEvent, isSealedByMember } from './check-event.ts';
import { splitIntoParts, type WrittenPart } from './parts.ts';
import { BOARD, createMember, NOW, signAlike } from './wire-fixture.ts';

/** The device names the board "Tea". */
const UPDATE = fromHex('0101fee7daba82f4dd0a002801046d657461046e616d6501770354656100');
const hashOf = (bytes: Uint8Array) => toHex(sha256(bytes));
const [whole] = splitIntoParts(UPDATE, 1) as [WrittenPart];
const update = updatePayload([0], hashOf(UPDATE), whole);
const HASH = 'ab'.repeat(32);

const member = await createMember();
const expected: ExpectedBoardEvent = {
  kind: BOARD_UPDATE_KIND,
  boardId: BOARD,
  epoch: member.epoch,
  scope: member.scope,
  now: NOW + 60,
};
const check = (event: NostrEvent, changes: Partial<ExpectedBoardEvent> = {}) =>
  checkBoardEvent(event, { ...expected, ...changes });
const event = member.send(BOARD_UPDATE_KIND, 'u', update);

test('an edit has the same bytes on every device, and is traced to its person', () => {
  expect(event.content).toHaveLength(2820);
  expect(hashOf(utf8(event.content))).toBe('c2bdce56b7e7deeb0692c4a8d5f9abcdf59e2fe72aab5eec7dd12e800d668432');
  expect(event.id).toBe('5acafebf96b81c7d1ddd7616a77b6517aaf6e9fe91429bc9ccc6ef5d853292d2');
  const { person: participant, device, subKeyPubkey } = member;
  const ranges = new Map([[deriveClientId(BOARD, device, 0), { start: 0, end: 1 }]]);
  const { k, sh, i, of } = update;
  expect(check(event)).toEqual({
    status: 'accepted',
    kind: 1470,
    type: 'u',
    boardId: BOARD,
    epoch: 0,
    at: NOW + 60,
    participant,
    device,
    subKeyPubkey,
    credentialExpiresAt: Number(tagValue(member.cred, 'expiration')),
    payload: { k, sh, i, of, yBytes: UPDATE, ranges },
  });
});

test('an event is refused that is not this board’s, or not as its device signed it', async () => {
  const later = await createMember(2);
  const other = await createMember(0, 1, 3);
  const lateTag = [event.tags[0], ['expiration', String(NOW + 61 + 7_776_000)]] as string[][];
  const cases: [NostrEvent, Partial<ExpectedBoardEvent>, string][] = [
    [event, { kind: BOARD_SNAPSHOT_KIND }, 'kind does not match the subscription'],
    [event, { scope: { ...member.scope, id: HASH } }, `tags: tag 0 does not match: expected ["d","${HASH}"], got`],
    [{ ...event, tags: lateTag }, {}, 'tags: tag 1 does not match'],
    [{ ...event, tags: [] }, {}, 'tags: expected 2 tags, got 0'],
    [
      { ...event, sig: event.sig.replace(/^./, (digit) => (digit === '0' ? '1' : '0')) },
      {},
      'signature does not verify',
    ],
    [{ ...event, created_at: 0.5 }, {}, 'event is not signature-shaped'],
    [event, { scope: { ...member.scope, key: later.scope.key } }, 'NIP-44 decrypt failed: '],
    [event, { boardId: BOARD.replace('0b', '1b') }, 'b does not match the expected boardId'],
    [event, { epoch: { ...member.epoch, epoch: 1 } }, 'e does not match the expected epoch'],
    [event, { epoch: { ...later.epoch, epoch: 0 } }, 'signer: wrong signer'],
    [signAlike(event, newSecretKey()), {}, 'signer: device tag does not match the message signer'],
    [
      other.send(BOARD_UPDATE_KIND, 'u', update),
      {},
      'payload: update carries an id not derived from k and cert.pubkey',
    ],
  ];
  for (const [sent, changes, reason] of cases) {
    expect(check(sent, changes)).toEqual({ status: 'refused', reason: expect.stringContaining(reason) });
  }
});

test('an event from ahead waits, and one from before its epoch is refused', async () => {
  expect(check(event, { now: NOW - 240 })).toMatchObject({ status: 'accepted' });
  expect(check(event, { now: NOW - 241 })).toEqual({ status: 'held', reason: 'future', at: NOW + 60, type: 'u' });

  const { epoch, scope, send } = await createMember(2);
  const later = (rekeyCreatedAt?: number) =>
    check(send(BOARD_UPDATE_KIND, 'u', update), { epoch, scope, rekeyCreatedAt });
  expect(later(NOW + 660)).toMatchObject({ status: 'accepted', epoch: 2 });
  expect(later(NOW + 661)).toMatchObject({ reason: 'at is below the epoch’s rekey lower bound' });
  expect(later()).toMatchObject({ reason: expect.stringContaining('rekeyCreatedAt is required') });
});

test('strangers’ events under a board’s tags are recognised before any signature is checked', () => {
  const { key } = member.scope;
  const stranger = newSecretKey();
  expect(isSealedByMember({ ...event, sig: '' }, key)).toBe(true);
  for (const junk of [
    signAlike(event, stranger),
    { ...event, created_at: event.created_at + 1 },
    { ...event, content: 'junk' },
    { ...event, kind: 1 },
  ]) {
    expect(isSealedByMember(junk, key)).toBe(false);
  }
  expect(isSealedByMember(event, stranger)).toBe(false);
});
