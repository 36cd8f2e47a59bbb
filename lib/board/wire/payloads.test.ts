import { expect, test } from 'vitest';
import { toBase64url, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import {
  BOARD_PRESENCE_KIND,
  BOARD_RECORD_KIND,
  BOARD_SNAPSHOT_KIND,
  BOARD_UPDATE_KIND,
  MAX_PART_BYTES,
} from '../encoding/kinds.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import {
  memberNotePayload,
  recordPayload,
  retractionPayload,
  snapshotPayload,
  updatePayload,
} from './build-payloads.ts';
import { checkBoardEvent } from './check-event.ts';
import { splitIntoParts, type WrittenPart } from './parts.ts';
import { checkPayload } from './payloads.ts';
import { BOARD, createMember, NOW, signAlike } from './wire-fixture.ts';

const HASH = 'ab'.repeat(32);
const hashOf = (bytes: Uint8Array) => toHex(sha256(bytes));
const only = (bytes: Uint8Array) => splitIntoParts(bytes, 1)[0] as WrittenPart;

const member = await createMember();
const sender = { boardId: BOARD, device: member.device, participant: member.person };
const deletion = (id: string, secretKey: Uint8Array = member.personKey) =>
  signAlike({ kind: 5, created_at: NOW, tags: [['e', id]], content: '' }, secretKey);

const entries = new Map([[7, 3]]);
const vector = encodeCanonicalStateVector(entries);
const note = memberNotePayload(hashOf(vector), HASH, only(vector), ' Ann\n Lee ');
const del = deletion(member.cred.id);
const retraction = retractionPayload(member.cred, del);
const blob = { ...snapshotPayload(HASH, HASH), h: HASH, n: 1, srv: ['https://files.example/'] };
const inline = { ...snapshotPayload(HASH, HASH), sh: hashOf(vector), ...only(vector) };
const part = updatePayload([3, 4], HASH, { i: 1, of: 2, y: 'AA' });

test('every kind of payload arrives as it was sent', () => {
  const { i, of } = only(vector);
  const cases = [
    [BOARD_UPDATE_KIND, 'u', part, { k: [3, 4], sh: HASH, i: 1, of: 2, yBytes: new Uint8Array(1) }],
    [
      BOARD_UPDATE_KIND,
      'm',
      note,
      { sh: note.sh, dg: HASH, i, of, yBytes: vector, name: 'Ann Lee', stateVector: entries },
    ],
    [BOARD_UPDATE_KIND, 'x', retraction, { rc: member.cred, del }],
    [BOARD_SNAPSHOT_KIND, 's', inline, { kind: 'inline', svh: HASH, dg: HASH, sh: inline.sh, i, of, yBytes: vector }],
    [BOARD_SNAPSHOT_KIND, 's', blob, { kind: 'blossom', ...blob }],
    [BOARD_RECORD_KIND, 'r', recordPayload(del), { rec: del }],
    [BOARD_PRESENCE_KIND, 'p', { f: { card: 'a', field: 'title', x: 1 } }, { card: 'a', field: 'title' }],
  ] as const;
  for (const [kind, type, payload, read] of cases) {
    const expected = { kind, boardId: BOARD, epoch: member.epoch, scope: member.scope, now: NOW + 60 };
    const checked = checkBoardEvent(member.send(kind, type, payload), expected);
    expect(checked).toMatchObject({ status: 'accepted', type });
    expect('payload' in checked && checked.payload).toEqual(read);
  }
});

test.each([
  ['u', { ...part, y: 1 }, 'y must be a string'],
  ['u', { ...part, y: 'A' }, 'y is not valid base64url: '],
  ['u', { ...part, y: toBase64url(new Uint8Array(MAX_PART_BYTES + 1)) }, 'y exceeds 22528 bytes'],
  ['u', { ...part, k: [] }, 'u.k must be an array of 1 to 16 entries'],
  ['u', { ...part, k: [2 ** 32] }, 'u.k entries must be u32 integers'],
  ['u', { ...part, k: [4, 4] }, 'u.k must be sorted and distinct'],
  ['u', { ...part, of: 65 }, 'u.of out of range'],
  ['u', { ...part, i: 2 }, 'u.i out of range'],
  ['u', { ...part, i: 0, of: 1 }, `y does not hash to sh (expected ${HASH}, got `],
  ['u', updatePayload([0], hashOf(vector), only(vector)), 'update shape: '],
  ['m', { ...note, of: 5 }, 'm.of out of range'],
  ['m', { ...note, name: 'a'.repeat(33) }, 'm.name must be a string within the display-name length bound'],
  ['m', { ...note, name: 'Ann  Lee' }, 'm.name is not sanitised'],
  ['m', { ...note, y: 'AA' }, 'y does not hash to sh'],
  ['m', memberNotePayload(hashOf(new Uint8Array(2)), HASH, only(new Uint8Array(2))), 'canonical state vector: '],
  ['x', { rc: member.cred, del: 1 }, 'x.del is not a signed-event-shaped object'],
  ['x', { rc: member.cred, del: member.cred }, 'x.del.kind must be 5'],
  ['x', { rc: member.cred, del: deletion(HASH) }, `x.del.tags must be exactly [["e","${member.cred.id}"]]`],
  ['x', { rc: member.cred, del: deletion(member.cred.id, member.scope.key) }, 'x.del.pubkey must equal x.rc.pubkey'],
  ['x', { rc: member.cert, del }, 'x.del.tags must be exactly'],
  ['x', { rc: member.cred, del: { ...del, sig: member.cred.sig } }, 'x.del signature does not verify'],
  ['s', { ...inline, ...blob }, 's payload must carry exactly one of the inline or Blossom field sets'],
  ['s', { svh: HASH, dg: HASH }, 's payload must carry exactly one of the inline or Blossom field sets'],
  ['s', { svh: HASH, dg: HASH, sh: HASH, i: 0, of: 1 }, 's.y must be a string'],
  ['s', { ...blob, n: 2 ** 24 + 1 }, 's.n must be 1 to 16777216'],
  ['s', { ...blob, srv: [] }, 's.srv must have 1 to 8 entries'],
  ['s', { ...blob, srv: ['é'.repeat(51)] }, 's.srv entries must be strings of at most 100 bytes'],
  ['r', { rec: {} }, 'r.rec is not a signed-event-shaped object'],
  ['p', { f: { field: 'a'.repeat(33) } }, 'p.f.field must be a string of at most 32 characters'],
] as const)('refuses a wrong payload "%s" (%#)', (type, fields, reason) => {
  expect(checkPayload(type, fields, sender)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
});

test('a person can take back their own approval, also after its end, and no other', () => {
  const stranger = { ...sender, participant: HASH };
  expect(checkPayload('x', retraction, stranger)).toMatchObject({
    reason: 'x.rc.pubkey must equal the sending participant (cred.pubkey)',
  });
  expect(checkPayload('x', retraction, sender)).toMatchObject({ ok: true });
});

test('no payload is built that others would refuse', () => {
  const place = { i: 0, of: 1, y: '' };
  expect(() => updatePayload([], HASH, place)).toThrow('u payload k must have 1 to 16 entries, got 0');
  expect(() => updatePayload([1, 0], HASH, place)).toThrow('u payload k must be sorted and distinct');
  expect(() => updatePayload([0], 'ab', place)).toThrow('u payload sh must be 64 lowercase hex characters');
  expect(() => memberNotePayload(HASH, HASH, { i: 4, of: 5, y: '' })).toThrow(
    'm payload i/of out of range (i=4, of=5)',
  );
  expect(memberNotePayload(HASH, HASH, place, ' \n')).toEqual({ sh: HASH, dg: HASH, ...place });
});
