/*
 * Turns the stored events of one invitation into a single welcome or an error. Both event kinds
 * are fetched in one query, and nothing is decoded until the outcome is complete, the request is
 * still wanted and the event count is within bounds. Retirements are judged before welcomes, so a
 * retired invitation admits nobody even when a valid welcome is present.
 */
import { toHex } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { assertCompleteStoredQuery, type StoredQuery } from '../events/stored-query.ts';
import { KINDS } from '../kinds.ts';
import { isSameAppObject } from './app-object.ts';
import { decodeEpochInvitation, type EpochInvitation, type EpochWelcome } from './epoch-invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { decodeInvitationRetirementNotice, retirementError } from './retirement.ts';

const MOST_EVENTS = 256;

/**
 * Looks up the welcome of an invitation. One relay alone could hide that the invitation has ended, or show an older welcome. So
 * the result counts only when the outcome of every relay is known.
 */
export async function requestEpochAdmission({
  invitation,
  query,
  signal,
}: {
  readonly invitation: EpochInvitation;
  readonly query: StoredQuery;
  readonly signal?: AbortSignal | undefined;
}): Promise<EpochWelcome> {
  const filter = {
    kinds: [KINDS.GROUP_INVITATION, KINDS.INVITATION_RETIREMENT],
    authors: [invitation.inviter],
    '#d': [deriveInvitationId(invitation)],
  };
  const events: NostrEvent[] = [];
  const isCancelled = () => signal?.aborted === true;
  if (isCancelled()) throw cancelled();
  // At most 257 events are kept: the 257th only marks the overflow, and later ones are dropped so
  // that the array stays bounded. Exactly 256 still pass.
  const outcome = await query([filter], (event) => events.length <= MOST_EVENTS && events.push(event), signal);
  assertCompleteStoredQuery(outcome);
  if (isCancelled()) throw cancelled();
  if (events.length > MOST_EVENTS) throw new Error('stored epoch invitation result is incomplete');

  const retirements = events.flatMap((event) => decodeInvitationRetirementNotice(event, invitation) ?? []);
  const [retirement] = retirements;
  // An ended notice wins over a plain retirement wherever it stands in the list, so the error does
  // not depend on arrival order.
  if (retirement) throw retirementError(retirements.find(({ ended }) => ended) ?? retirement);
  const [welcome, ...others] = events.flatMap((event) => decodeEpochInvitation(event, invitation) ?? []);
  if (!welcome) throw new Error('epoch invitation is not available on queried relays');
  if (!others.every((other) => isSameWelcome(other, welcome))) {
    throw new Error('epoch invitation has conflicting valid welcomes');
  }
  return welcome;
}

const cancelled = () => new Error('epoch admission cancelled');

/**
 * The authority is left out because decoding takes it from the invitation, so it is equal in both.
 * Secrets are compared as hex because === on two byte arrays compares identity.
 */
const isSameWelcome = (a: EpochWelcome, b: EpochWelcome): boolean =>
  a.roomId === b.roomId &&
  a.current.epoch === b.current.epoch &&
  toHex(a.current.secret) === toHex(b.current.secret) &&
  isSameAppObject(a.app, b.app);
