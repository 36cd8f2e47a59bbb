import { toBase64url, toHex, wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Attempt } from '../../flow/attempt.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { InSlices } from '../../nostr/slices.ts';
import { deriveEpoch, type EpochKey, generateEpochSecret, parseEpochInvitationLink } from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { openBoardRekey } from '../epochs/open-rekey.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import type { BoardPerson } from '../ports.ts';
import type { BoardRecord, BoardRecordBody } from '../record/check-record.ts';
import { resolveRecordChain } from '../record/record-chain.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { type BoardInvitation, type BoardInvitationParts, prepareBoardInvitation } from './invitation.ts';
import { signLinkEvent } from './link-event.ts';
import type { RekeyPlan } from './plan.ts';
import { sealBoardRekey } from './seal-rekey.ts';
import { type SignedRecord, signBoardRecord } from './sign-record.ts';

export type RekeyParts = {
  readonly boardId: string;
  readonly roomId: string;
  readonly authoritySecretKey: Uint8Array;
  readonly deviceSecretKey: Uint8Array;
  /** The keeper. */
  readonly person: Pick<BoardPerson, 'pubkey' | 'signer'>;
  /** The epoch that ends. */
  readonly epoch: EpochKey;
  /** The person's word for this device. */
  readonly credential: NostrEvent;
  /** The record that holds now. */
  readonly current: Pick<BoardRecord, 'event' | 'body'>;
  readonly plan: RekeyPlan;
  /** Whole seconds. */
  readonly at: number;
  /** The id of another rekey into the next epoch, which doesn't open. */
  readonly rivalId?: string | undefined;
};

/** All that a board's next epoch begins with. Nothing of it has left this device. */
export type ComposedRekey = {
  /** The secret of the next epoch. The caller wipes it. */
  readonly secret: Uint8Array;
  readonly rekey: NostrEvent;
  readonly invitation: BoardInvitation;
  /** This device's word for its key in the next epoch. */
  readonly certificate: NostrEvent;
  /** The next epoch's first record: who is on the board then, and how far the edits of the epoch before count. */
  readonly record: SignedRecord;
};

export async function composeKeeperRekey(
  attempt: Attempt,
  parts: RekeyParts,
  inSlices: InSlices,
): Promise<ComposedRekey> {
  const { boardId, roomId, authoritySecretKey, deviceSecretKey, epoch, credential, current, plan, at } = parts;
  const { body } = current;
  const isNext = plan.fromEpoch === epoch.epoch && body.e === epoch.epoch;
  if (!isNext) throw new Error('Rekey plan does not leave the held epoch');

  const secret = generateEpochSecret();
  const next = deriveEpoch({ epoch: plan.toEpoch, secret });
  try {
    const { recipients, removed } = plan;
    const { rivalId } = parts;
    const sealed = { roomId, authoritySecretKey, current: epoch, secret, recipients, removed, at, rivalId };
    const rekey = await sealBoardRekey(attempt, sealed, inSlices);
    await attempt.step(checkOwnCopy(parts, rekey, secret));
    const invitation = inviteAnew(parts, {
      checkpoint: { winningRekeyId: rekey.id, rekeyCreatedAt: rekey.created_at },
      current: { epoch: plan.toEpoch, secret },
    });
    const keys = { boardId, epoch: next, deviceSecretKey };
    const { cert: certificate, signingSubKey } = await attempt.step(issueSubKeyCertificate(keys, credential, at));
    wipe(signingSubKey);
    const record = signBoardRecord({
      body: nextBody(current, plan, invitation.link, at),
      authoritySecretKey,
      deviceSecretKey,
      epoch: next,
      credential,
      certificate,
      at,
    });
    checkClosingRecord(parts, record, next);
    return { secret, rekey, invitation, certificate, record };
  } catch (error) {
    wipe(secret);
    throw error;
  } finally {
    wipe(next.key);
  }
}

function inviteAnew(
  { boardId, roomId, authoritySecretKey, current: { body }, plan, at }: RekeyParts,
  next: Pick<BoardInvitationParts, 'checkpoint' | 'current'>,
): BoardInvitation {
  const { created, relays, invite } = body;
  const { invitation: previous } = parseEpochInvitationLink(invite);
  const mode = modeAfter(body, plan);
  const describe = (link: string) =>
    signLinkEvent({ body: { b: boardId, created, mode, invite: link }, authoritySecretKey, roomId, ...next, at });
  // this link does not give the key, and people may be waiting for an answer to it
  if (body.mode === 'approve' && !plan.change) return { link: invite, invitation: previous, welcome: describe(invite) };
  const base = invite.slice(0, invite.indexOf('#'));
  const made = prepareBoardInvitation({
    authoritySecretKey,
    roomId,
    boardId,
    created,
    ...next,
    base,
    relays,
    previous,
    at,
  });
  return mode === 'approve' ? { ...made, welcome: describe(made.link) } : made;
}

const modeAfter = ({ mode }: Pick<BoardRecordBody, 'mode'>, { change }: RekeyPlan): BoardRecordBody['mode'] =>
  change === 'approval-mode' ? 'approve' : mode;

function nextBody(
  { event, body }: RekeyParts['current'],
  plan: RekeyPlan,
  invite: string,
  at: number,
): BoardRecordBody {
  const { toEpoch, members, keep, frozen } = plan;
  const sv = toBase64url(encodeCanonicalStateVector(new Map(frozen.entries)));
  return {
    ...body,
    e: toEpoch,
    seq: body.seq + 1,
    prev: event.id,
    mode: modeAfter(body, plan),
    members,
    keep,
    frozen: { e: frozen.e, sv },
    invite,
    grace: body.grace && body.grace.until > at ? body.grace : null,
  };
}

/** Opens the rekey as all others will. What they can't open stops the whole board. */
async function checkOwnCopy(parts: RekeyParts, event: NostrEvent, secret: Uint8Array): Promise<void> {
  const { boardId, roomId, authoritySecretKey, deviceSecretKey, person, epoch, at } = parts;
  const opened = await openBoardRekey({
    event,
    boardId,
    source: { roomId, authority: publicKeyOf(authoritySecretKey) },
    parent: epoch,
    heldEpochs: [epoch],
    deviceSecretKey,
    person,
    now: at,
    mayAskSigner: () => false,
  });
  const isSame = opened.status === 'opened' && toHex(opened.secret) === toHex(secret);
  if (opened.status === 'opened') wipe(opened.secret);
  if (!isSame) throw new Error('The keeper device cannot open its own rekey copy');
}

/** Judges the record as all others will, beside the one that they have. */
function checkClosingRecord({ boardId, current, at }: RekeyParts, { inner, outer }: SignedRecord, epoch: EpochKey) {
  const scope = boardScope(epoch, boardId, 'record');
  const expected = { kind: BOARD_RECORD_KIND, boardId, epoch, scope, rekeyCreatedAt: at, now: at } as const;
  const sent = checkBoardEvent(outer, expected);
  wipe(scope.key);
  if (sent.status !== 'accepted') throw new Error('Closing record is not accepted under the new epoch');
  const board = { boardId, authority: inner.event.pubkey, epoch: epoch.epoch };
  const { closing } = resolveRecordChain([{ ...current, frozen: null }, inner], board);
  if (closing?.event.id !== inner.event.id) throw new Error('Closing record would not close the epoch');
}
