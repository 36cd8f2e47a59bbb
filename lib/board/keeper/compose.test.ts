import { expect, test } from 'vitest';
import { toBase64url } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { systemClock } from '../../flow/clock.ts';
import { createSlices } from '../../nostr/slices.ts';
import {
  decodeEpochInvitation,
  decodeInvitationRetirementNotice,
  deriveEpoch,
  localIdentity,
  parseEpochInvitationLink,
} from '../../session/kit.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { isRekeyWithin, openBoardRekey } from '../epochs/open-rekey.ts';
import { openRekeyEnvelope } from '../epochs/winner.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { recordBody } from '../record/record-fixture.ts';
import { hearOfDevice } from '../record/registry.ts';
import { verifyReceiverRecordEvidence } from '../record/verify-record.ts';
import { decodeApprovalDescriptor } from '../wire/approval-messages.ts';
import { BOARD, countingBytes, createMember, NOW } from '../wire/wire-fixture.ts';
import { type ComposedRekey, composeKeeperRekey } from './compose.ts';
import { prepareBoardInvitation } from './invitation.ts';
import { openKeeperRekeySecret } from './open-secret.ts';
import { planKeeperRekey } from './plan.ts';
import { sealBoardRekey } from './seal-rekey.ts';
import { signBoardRecord } from './sign-record.ts';

const authoritySecretKey = new Uint8Array(32).fill(3);
const authority = publicKeyOf(authoritySecretKey);
const secret = countingBytes(0);
const epoch = deriveEpoch({ epoch: 0, secret });
const later = NOW + 1000;
const source = { roomId: epoch.id, authority };

const inviteOver = (relays: readonly string[]) =>
  prepareBoardInvitation({
    authoritySecretKey,
    roomId: epoch.id,
    boardId: BOARD,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret },
    base: 'https://quendle.example/j/',
    relays,
    at: NOW,
  });

type Member = Awaited<ReturnType<typeof createMember>>;

/** Ann keeps a board with two others, and takes Ben off it. */
async function removeBen({ rivalId, ...changes }: Partial<BoardRecordBody> & { readonly rivalId?: string } = {}) {
  const [ann, ben, carl] = await Promise.all([createMember(0, 1, 2), createMember(0, 4, 5), createMember(0, 6, 7)]);
  const before = inviteOver(['wss://relay.example/']);
  const deviceSecretKey = new Uint8Array(32).fill(2);
  const common = { authoritySecretKey, deviceSecretKey, epoch, credential: ann.cred };
  const body = recordBody(ann.person, { invite: before.link, ...changes });
  const current = signBoardRecord({ ...common, body, certificate: ann.cert, at: NOW });

  const heardOf = ({ person, device, subKeyPubkey }: Member) => ({
    participant: person,
    device,
    subKey: subKeyPubkey,
    epoch: 0,
    at: NOW,
    credentialExpiresAt: NOW + 2_000_000,
    receivedAt: NOW,
  });
  const clocks = new Map([[5, 3]]);
  const planned = planKeeperRekey(
    {
      at: later,
      selfDevice: ann.device,
      current: body,
      registry: [ann, ben, carl].map((member) => hearOfDevice(undefined, heardOf(member))),
      docState: clocks,
      seen: clocks,
      clientPrefixes: new Map([[5, ben.device.slice(0, 16)]]),
      earlierCuts: [],
    },
    { kind: 'remove', people: [ben.person] },
  );
  if (!planned.ok) throw new Error(planned.reason);

  const composed = await runAttempt({ current: () => true }, (attempt) =>
    composeKeeperRekey(
      attempt,
      {
        ...common,
        boardId: BOARD,
        roomId: epoch.id,
        person: signerOf(ann),
        current: current.inner,
        plan: planned.value,
        at: later,
        rivalId,
      },
      createSlices(systemClock),
    ),
  );
  return { ann, ben, carl, before, current, composed: composed as ComposedRekey };
}

/** A signer as the program has one, but without the sealing. */
const signerOf = ({ personKey }: Member) =>
  ({ pubkey: publicKeyOf(personKey), signer: localIdentity(personKey) }) as Parameters<
    typeof openBoardRekey
  >[0]['person'];

test('members who stay can follow, removed ones learn of it, and newcomers get another link', async () => {
  const { ben, carl, before, current, composed } = await removeBen();
  const { rekey, invitation, record } = composed;
  const open = (member: Member, deviceByte: number) =>
    openBoardRekey({
      event: rekey,
      boardId: BOARD,
      source,
      parent: epoch,
      heldEpochs: [epoch],
      deviceSecretKey: new Uint8Array(32).fill(deviceByte),
      person: signerOf(member),
      now: later,
    });
  expect(await open(carl, 7)).toMatchObject({ status: 'opened', via: 'device-subkey', secret: composed.secret });
  expect(await open(ben, 5)).toMatchObject({ status: 'removed' });
  expect(openKeeperRekeySecret(rekey, epoch, source.roomId, authoritySecretKey)).toEqual(composed.secret);

  const { invitation: opener } = parseEpochInvitationLink(invitation.link);
  expect(decodeEpochInvitation(invitation.welcome, opener)).toMatchObject({
    current: { epoch: 1, secret: composed.secret },
    app: { winningRekeyId: rekey.id, rekeyCreatedAt: later },
  });
  expect(decodeInvitationRetirementNotice(invitation.retirement as never, before.invitation)).toBeTruthy();

  const next = deriveEpoch({ epoch: 1, secret: composed.secret });
  const anchor = {
    boardId: BOARD,
    authority,
    created: NOW,
    firstHeldEpoch: 0,
    currentEpoch: 1,
    epochs: [{ keys: epoch }, { keys: next, winnerId: rekey.id, rekeyCreatedAt: later }],
  };
  const sent = [
    { epoch: 0, event: current.outer },
    { epoch: 1, event: record.outer },
  ];
  const owners = new Map(record.inner.body.keep.map((prefix) => [prefix, [] as readonly string[]]));
  const carried = new Map([[1, { owners, complete: false }]]);
  const verified = verifyReceiverRecordEvidence(sent, { anchor, now: later, carried });
  expect(verified.ok && verified.value.epochs[0]?.view.closing).toEqual({
    epoch: 0,
    keep: record.inner.body.keep,
    sv: [[5, 3]],
  });
  expect(record.inner.body.members.map(({ p }) => p)).not.toContain(ben.person);
});

test('a rival key that no device can open is passed by a lower id', async () => {
  const rivalId = `1${'0'.repeat(63)}`;
  const { composed } = await removeBen({ rivalId });
  expect(composed.rekey.id < rivalId).toBe(true);
});

test('a board with long addresses gets a link all the same', () => {
  const relays = Array.from({ length: 8 }, (_, index) => `wss://${index}.${'relay'.repeat(15)}.example/`);
  const { link } = inviteOver(relays);
  expect(link.length).toBeLessThanOrEqual(1024);
  expect(parseEpochInvitationLink(link).relays).toEqual(relays.slice(0, 6));
});

test('the link of a board that admits by approval does not give its key, and stays the same', async () => {
  const { before, composed } = await removeBen({ mode: 'approve' });
  const { link, welcome, retirement } = composed.invitation;
  expect([link, retirement]).toEqual([before.link, undefined]);
  const { invitation } = parseEpochInvitationLink(link);
  expect(decodeEpochInvitation(welcome, invitation)).toBeNull();
  expect(decodeApprovalDescriptor(welcome, invitation, later)).toEqual({
    boardId: BOARD,
    roomId: epoch.id,
    created: NOW,
  });
  expect(composed.record.inner.body).toMatchObject({ mode: 'approve', invite: before.link });
});

test('the largest change there can be fits into what relays take', async () => {
  const ann = await createMember(0, 1, 2);
  const keys = Array.from({ length: 160 }, (_, index) => publicKeyOf(new Uint8Array(32).fill(index + 1))).sort();
  const letter = { roomId: epoch.id, authoritySecretKey, current: epoch, secret, at: later };
  const rekey = await runAttempt({ current: () => true }, (attempt) =>
    sealBoardRekey(attempt, { ...letter, recipients: keys, removed: keys.slice(0, 16) }, createSlices(systemClock)),
  );
  expect(rekey && isRekeyWithin(rekey)).toBe(true);
  expect(rekey && openRekeyEnvelope(rekey, source, epoch)?.sealedKeys.size).toBe(160);

  const addresses = (scheme: string) =>
    Array.from({ length: 8 }, (_, index) => `${scheme}://${index}.example/`.padEnd(100, 'x'));
  const [relays, servers] = [addresses('wss'), addresses('https')];
  const entries = Array.from({ length: 1024 }, (_, index) => [2 ** 53 - 1 - index, 2 ** 24] as const);
  const others = keys.filter((key) => key !== ann.person).slice(0, 31);
  const body = recordBody(ann.person, {
    e: 1,
    seq: 1,
    prev: keys[0] as string,
    members: [ann.person, ...others].sort().map((p) => ({ p, since: NOW, via: 'approved' })),
    keep: Array.from({ length: 128 }, (_, index) => `${index + 100}`.padEnd(16, '0')),
    frozen: { e: 0, sv: toBase64url(encodeCanonicalStateVector(new Map(entries))) },
    invite: 'https://quendle.example/'.padEnd(1024, 'x'),
    relays,
    servers,
    grace: { relays, servers, until: later },
  });
  const next = await createMember(1, 1, 2);
  const { outer } = signBoardRecord({
    body,
    authoritySecretKey,
    deviceSecretKey: new Uint8Array(32).fill(2),
    epoch: next.epoch,
    credential: next.cred,
    certificate: next.cert,
    at: later,
  });
  expect(JSON.stringify(outer).length).toBeLessThan(65_536);
});
