import type { Seconds } from '../../flow/clock.ts';
import { type EventSigner, isSameTags, type NostrEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { signAsAccount } from '../../nostr/sign-exactly.ts';
import { isTimely } from '../epochs/epoch-fields.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** The person's signature that the device which asks to join is theirs. It travels only inside the sealed request. */
type ProvedDevice = {
  readonly invitation: RoomInvitation;
  readonly device: string;
  readonly now: Seconds;
};

const UNSOUND = 'invalid invitation account proof from signer';

/** The request must then have the proof's own time, because some signers set the time themselves. */
export async function createInvitationAccountProof(
  proved: ProvedDevice & { readonly identity: EventSigner; readonly signal?: AbortSignal | undefined },
): Promise<NostrEvent> {
  const { identity, now, signal } = proved;
  const unsigned = { kind: KINDS.INVITATION_REQUEST, created_at: now, ...provedFields(proved) };
  const proof = await signAsAccount(identity, unsigned, UNSOUND, signal);
  if (!isTimely(proof, now)) throw new Error(UNSOUND);
  return proof;
}

/** `now` is the time of the request that carries the proof. */
export function verifyInvitationAccountProof(
  proof: NostrEvent,
  expected: ProvedDevice & { readonly participant: string },
): boolean {
  const { tags, content } = provedFields(expected);
  return (
    proof.kind === KINDS.INVITATION_REQUEST &&
    proof.created_at === expected.now &&
    hexEquals(proof.pubkey, expected.participant) &&
    proof.content === content &&
    isSameTags(proof.tags, tags) &&
    verifyEventUncached(proof)
  );
}

const provedFields = ({ invitation, device }: ProvedDevice) => ({
  tags: [
    ['t', LABELS.invitationAccountProof],
    ['d', deriveInvitationId(invitation)],
    ['p', invitation.inviter],
  ],
  content: JSON.stringify({ v: 1, device }),
});
