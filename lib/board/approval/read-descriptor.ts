import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import {
  assertCompleteStoredQuery,
  decodeInvitationRetirementNotice,
  deriveInvitationId,
  KINDS,
} from '../../session/kit.ts';
import { checkRelaySizes, type LinkNeeds, parseBoardLink } from '../link/read-invitation.ts';
import { JoinRefusal } from '../link/refusal.ts';
import { type ApprovalDescriptor, decodeApprovalDescriptor } from '../wire/approval-messages.ts';

const MOST_EVENTS = 256;

/** Which board a link leads to by which one asks to come in. Null for any other link. Throws a `JoinRefusal` when the link has ended. */
export async function readApprovalDescriptor(
  attempt: Attempt,
  link: string,
  { clock, fetch, openRelays }: LinkNeeds,
): Promise<ApprovalDescriptor | null> {
  const { invitation, relays: addresses } = parseBoardLink(link);
  await attempt.step(checkRelaySizes(addresses, { clock, fetch, signal: attempt.signal }));
  const filter = {
    kinds: [KINDS.GROUP_INVITATION, KINDS.INVITATION_RETIREMENT],
    authors: [invitation.inviter],
    '#d': [deriveInvitationId(invitation)],
  };
  const events = new Map<string, NostrEvent>();
  const relays = openRelays(addresses);
  try {
    const take = (event: NostrEvent) => void (events.size <= MOST_EVENTS && events.set(event.id, event));
    const outcome = await attempt.step(relays.storedSoon([filter], take, attempt.signal));
    // a link of another kind, or one whose relay is away: there is no telling which
    if (events.size === 0 && outcome.eosed.length === 0) throw new JoinRefusal('unreachable');
    assertCompleteStoredQuery(outcome);
  } finally {
    relays.close();
  }
  if (events.size > MOST_EVENTS) throw new Error('Request invitation query exceeds bound or source is invalid');
  const found = [...events.values()];
  const retirements = found.flatMap((event) => decodeInvitationRetirementNotice(event, invitation) ?? []);
  if (retirements.length > 0) throw new JoinRefusal(retirements.some(({ ended }) => ended) ? 'closed' : 'retired');
  const now = nowSeconds(clock);
  const [descriptor, ...others] = found.flatMap((event) => decodeApprovalDescriptor(event, invitation, now) ?? []);
  if (descriptor && others.some((other) => !isSameDescriptor(other, descriptor))) {
    throw new Error('Request invitation identity conflicts');
  }
  return descriptor ?? null;
}

export const isSameDescriptor = (a: ApprovalDescriptor, b: ApprovalDescriptor): boolean =>
  a.boardId === b.boardId && a.roomId === b.roomId && a.created === b.created;
