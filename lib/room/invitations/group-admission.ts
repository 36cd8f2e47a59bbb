import { toHex } from '../../crypto/bytes.ts';
import type { Clock, Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask } from '../asking/ask.ts';
import { KINDS } from '../kinds.ts';
import { decodePersistentInvitation, type GroupInvitation } from './group-invitation.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { decodeInvitationRetirementNotice, retirementError } from './retirement.ts';

/** A group invitation, combined from all copies on the relays. */
export type GroupAdmission = GroupInvitation & {
  /** When the list of storage nodes was signed. */
  readonly storageAt: number | null;
};

/** These relays do not have the invitation, or did not answer. Others may have it. */
export class InvitationNotFoundError extends Error {
  override readonly name = 'InvitationNotFoundError';
}

type Copy = GroupInvitation & { readonly signedAt: Seconds };

const LONGEST_WAIT_MS = 15_000;

/**
 * Opens a room with its group link. Waits until the relays have sent everything, because a notice that retires the invitation
 * overrides every copy of it.
 */
export async function requestPersistentRoomAdmission(
  invitation: RoomInvitation,
  { transport, clock }: { readonly transport: Pick<Transport, 'subscribe'>; readonly clock: Clock },
): Promise<GroupAdmission> {
  if (!invitation.persistent) throw new Error('a persistent group invitation is required');
  const filter = {
    kinds: [KINDS.GROUP_INVITATION, KINDS.INVITATION_RETIREMENT],
    authors: [invitation.inviter],
    '#d': [deriveInvitationId(invitation)],
  };
  const patience = {
    clock,
    timeoutMs: LONGEST_WAIT_MS,
    tooLate: () => new InvitationNotFoundError('the group invitation could not be loaded from its relays'),
  };
  return ask<GroupAdmission>(patience, (wait) => {
    const copies: Copy[] = [];
    const take = (event: NostrEvent) => {
      const retirement = decodeInvitationRetirementNotice(event, invitation);
      if (retirement) return wait.fail(retirementError(retirement));
      const copy = decodePersistentInvitation(event, invitation);
      if (!copy) return;
      copies.push({ ...copy, signedAt: event.created_at });
      if (namesTwoRooms(copies)) wait.fail(new Error('the group invitation names conflicting rooms'));
    };
    const answerIfFound = () => {
      const admission = mergeCopies(copies);
      if (admission) wait.answer(admission);
    };
    const end = () => {
      answerIfFound();
      wait.fail(new InvitationNotFoundError('the group invitation is not available on its relays'));
    };
    // a guest stands at the door, and most relays together hide no notice
    wait.subscribe(transport, [filter], take, end, { onMostAnswered: answerIfFound });
  });
}

const namesTwoRooms = (copies: readonly Copy[]) => new Set(copies.map(({ secret }) => toHex(secret))).size > 1;

/** The inviter repeats the invitation from time to time, and relays keep every copy. */
function mergeCopies(copies: readonly Copy[]): GroupAdmission | null {
  const newestFirst = copies.toSorted((a, b) => b.signedAt - a.signedAt);
  const [newest] = newestFirst;
  if (!newest) return null;
  const ends = copies.flatMap(({ endsAt }) => endsAt ?? []);
  const withStorage = newestFirst.find(({ storage }) => storage);
  return {
    secret: newest.secret,
    // neither an end nor the deletion that follows it can be taken back
    endsAt: ends.length > 0 ? Math.min(...ends) : null,
    destruct: copies.some(({ destruct }) => destruct),
    relays: newestFirst.find(({ relays }) => relays)?.relays ?? null,
    storage: withStorage?.storage ?? null,
    storageAt: withStorage?.signedAt ?? null,
  };
}
