import { wipe } from '../../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask, type Wait } from '../asking/ask.ts';
import { isTimely, requireKey } from '../epochs/epoch-fields.ts';
import { WRONG_CLOCK } from '../errors.ts';
import { KINDS } from '../kinds.ts';
import { createInvitationAccountProof } from './account-proof.ts';
import { type AskedRequest, openAnswer } from './answer.ts';
import { isInvitationDecline } from './decline.ts';
import {
  type DelegatedAdmission,
  decodeDelegatedGrant,
  decodeOwnerApprovedGrant,
  type OwnerApprovedAdmission,
} from './grant.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { encodeInvitationRequest, REQUEST_AHEAD_SECONDS } from './join-request.ts';
import { decodeInvitationRetirementNotice, retirementError } from './retirement.ts';

export type AdmissionOptions = {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly invitation: RoomInvitation;
  /** The name that the guest chose. */
  readonly name?: string | undefined;
  /** The key that the guest claims to have. */
  readonly participant?: string | undefined;
  /** The guest's signer, which proves who they are. Rooms with a list of members answer no guest without a proof. */
  readonly identity?: EventSigner | undefined;
  readonly signal?: AbortSignal | undefined;
  /** At most 90 seconds, because later the request gets no answer. */
  readonly timeoutMs?: number | undefined;
};

export class InvitationDeclinedError extends Error {
  override readonly name = 'InvitationDeclinedError';

  constructor() {
    super('Someone in the room declined your request to join.');
  }
}

const DEFAULT_WAIT_MS = 60_000;
const LONGEST_WAIT_MS = 90_000;
const ASK_AGAIN_MS = 2000;

/** Asks to be admitted. Returns the room, with the right to admit others. */
export async function requestDelegatedAdmission(options: AdmissionOptions): Promise<DelegatedAdmission> {
  if (options.invitation.ownerApprovedRoom !== undefined) {
    throw new Error('this room requires owner-approved admission');
  }
  return requestAdmission(options, decodeDelegatedGrant);
}

/** Asks the room's owner, who decides about each device. */
export async function requestOwnerApprovedAdmission(options: AdmissionOptions): Promise<OwnerApprovedAdmission> {
  if (options.invitation.ownerApprovedRoom === undefined) {
    throw new Error('this link does not request owner approval');
  }
  return requestAdmission(options, decodeOwnerApprovedGrant);
}

type ReadGrant<Grant> = (event: NostrEvent, asked: AskedRequest) => Grant | null;

async function requestAdmission<Grant>(options: AdmissionOptions, readGrant: ReadGrant<Grant>): Promise<Grant> {
  const { transport, clock, invitation, identity, signal, timeoutMs = DEFAULT_WAIT_MS } = options;
  if (!(timeoutMs > 0)) throw new Error('invalid invitation request timing');
  const participant = participantOf(options);
  const id = deriveInvitationId(invitation);
  /** Set once the person has signed. */
  let request: NostrEvent | null = null;
  let isDeclined = false;
  /** An answer has come whose date cannot be right by this device's clock. */
  let isClockWrong = false;

  async function prepare(wait: Wait<Grant>, requesterSk: Uint8Array): Promise<void> {
    const now = nowSeconds(clock) + REQUEST_AHEAD_SECONDS;
    const proved = { invitation, device: publicKeyOf(requesterSk), now, signal: wait.signal };
    const proof = identity && (await createInvitationAccountProof({ ...proved, identity }));
    if (wait.signal.aborted) return;
    if (proof && !isTimely(proof, nowSeconds(clock))) {
      throw new Error('the invitation request expired while signing');
    }
    const terms = { invitation, requesterSk, name: options.name, participant, accountProof: proof };
    const asked = encodeInvitationRequest({ ...terms, now: proof?.created_at ?? now });
    request = asked;
    // the same event each time, so that relays and hosts treat it as one
    wait.send(() => transport.publish(asked), ASK_AGAIN_MS);
  }

  const patience = {
    clock,
    timeoutMs: Math.min(timeoutMs, LONGEST_WAIT_MS),
    tooLate() {
      if (isDeclined) return new InvitationDeclinedError();
      if (isClockWrong) return new Error(WRONG_CLOCK);
      return new Error(
        identity && !request
          ? 'the account did not finish signing the invitation request'
          : 'the room is not answering this invitation',
      );
    },
    cancel: signal && { signal, error: () => new DOMException('invitation request cancelled', 'AbortError') },
  };
  return ask<Grant>(patience, (wait) => {
    const requesterSk = newSecretKey();
    wait.onClose(() => wipe(requesterSk));
    const filters = [
      { kinds: [KINDS.INVITATION_GRANT], '#d': [id], '#p': [publicKeyOf(requesterSk)] },
      { kinds: [KINDS.INVITATION_RETIREMENT], '#d': [id], authors: [invitation.inviter] },
    ];
    wait.subscribe(transport, filters, (event) => {
      const retirement = decodeInvitationRetirementNotice(event, invitation);
      if (retirement) return wait.fail(retirementError(retirement));
      if (!request) return;
      const asked = { invitation, requesterSk, request: request.id, now: nowSeconds(clock) };
      if (isInvitationDecline(event, asked)) {
        isDeclined = true;
        // only the inviter's no is final: every admitted device could say no at once, before others have seen the request
        if (event.pubkey === invitation.inviter) wait.fail(new InvitationDeclinedError());
        return;
      }
      const grant = readGrant(event, asked);
      if (grant) return wait.answer(grant);
      // the clock of that member may be the wrong one, and another member may still answer
      isClockWrong ||= !isTimely(event, asked.now) && openAnswer(event, { ...asked, now: event.created_at }) !== null;
    });
    prepare(wait, requesterSk).catch(wait.fail);
  });
}

function participantOf({ identity, participant }: AdmissionOptions): string | undefined {
  const claimed = participant === undefined ? undefined : requireKey(participant, 'participant');
  const signing = identity?.pubkey.toLowerCase();
  if (claimed && signing && claimed !== signing) {
    throw new Error('invitation account does not match the requested participant');
  }
  return claimed ?? signing;
}
