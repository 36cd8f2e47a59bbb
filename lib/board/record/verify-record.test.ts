import { expect, test } from 'vitest';
import { toBase64url } from '../../crypto/bytes.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import type { BoardAnchor } from './anchor.ts';
import type { BoardRecordBody } from './check-record.ts';
import { AUTHORITY, recordBody, signRecord } from './record-fixture.ts';
import { type RecordTerms, verifyReceiverRecordEvidence } from './verify-record.ts';

const keepers = [await createMember(0, 1, 2, 'record'), await createMember(1, 1, 2, 'record')] as const;
const { person, device } = keepers[0];
const [ann, bob] = [person, 'f'.repeat(64)].map((p) => ({ p, since: NOW, via: 'link' as const }));
const prefix = device.slice(0, 16);

function write(body: BoardRecordBody, at = NOW + 60) {
  const record = signRecord(body);
  const event = (keepers[body.e as 0 | 1] as (typeof keepers)[0]).send(BOARD_RECORD_KIND, 'r', { rec: record }, { at });
  return { id: record.id, held: { epoch: body.e, event } satisfies HeldRecord };
}

const first = write(recordBody(person, { members: [ann, bob] as never }));
const cut = { e: 0, sv: toBase64url(encodeCanonicalStateVector(new Map([[7, 3]]))) };
const closingBody = recordBody(person, {
  e: 1,
  seq: 1,
  prev: first.id,
  members: [ann] as never,
  keep: [prefix],
  frozen: cut,
});
const closing = write(closingBody);
const latest = write({ ...closingBody, seq: 2, prev: closing.id, mode: 'approve', members: [ann, bob] as never });
const all = [latest, first, closing].map(({ held }) => held);

const anchor: BoardAnchor = {
  boardId: BOARD,
  authority: AUTHORITY,
  created: NOW,
  firstHeldEpoch: 0,
  currentEpoch: 1,
  epochs: [{ keys: keepers[0].epoch }, { keys: keepers[1].epoch, winnerId: 'ab'.repeat(32), rekeyCreatedAt: NOW }],
};
const carried = new Map([[1, { owners: new Map([[prefix, [person]]]), complete: false }]]);
const verify = (evidence: readonly HeldRecord[], terms: Partial<RecordTerms> = {}) =>
  verifyReceiverRecordEvidence(evidence, { anchor, carried, now: NOW + 60, ...terms });

test('records of several epochs tell together who is there, and how far an epoch counts that has ended', () => {
  const result = verify(all);
  if (!result.ok) throw new Error(result.reason);
  const ended = { epoch: 0, keep: [prefix], sv: [[7, 3]] };
  expect(result.value.records.map(({ sent }) => sent)).toEqual(all.map(({ event }) => event));
  expect(result.value.epochs).toEqual([
    {
      epoch: 0,
      currentId: first.id,
      closingId: first.id,
      view: {
        firstHeldEpoch: 0,
        current: { epoch: 0, mode: 'link', members: [person, bob?.p].sort() },
        closing: ended,
        priorClosings: [],
      },
    },
    {
      epoch: 1,
      currentId: latest.id,
      closingId: closing.id,
      view: {
        firstHeldEpoch: 0,
        // members who came while the link was enough are not shut out
        current: { epoch: 1, mode: 'link', members: [person, bob?.p].sort() },
        priorClosings: [ended],
      },
    },
  ]);
});

test.each<[string, readonly HeldRecord[], Partial<RecordTerms>?]>([
  ['record epoch is not held', [{ ...first.held, epoch: 2 }]],
  ['record envelope is not currently accepted', [{ ...first.held, epoch: 1 }]],
  ['record envelope is not currently accepted', [write(recordBody(person), NOW + 361).held]],
  ['record envelope is not currently accepted', [{ epoch: 0, event: { ...first.held.event, sig: '0'.repeat(128) } }]],
  ['board creation time changed', all, { anchor: { ...anchor, created: NOW + 1 } }],
  ['anchor endpoints are missing', all, { anchor: { ...anchor, epochs: anchor.epochs.slice(1) } }],
  ['carried-unattributed', all, { carried: new Map() }],
  ['carried-non-member', all, { carried: new Map([[1, { owners: new Map([[prefix, ['x']]]), complete: false }]]) }],
])('all records are refused: %s', (reason, evidence, terms) => {
  expect(verify(evidence, terms)).toEqual({ ok: false, reason });
});
