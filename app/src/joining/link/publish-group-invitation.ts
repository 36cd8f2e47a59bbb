import { toHex } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import {
  encodePersistentInvitation,
  type GroupInvitation,
  type GroupInvitationParts,
} from '../../../../lib/room/invitations/group-invitation.ts';
import type { PublishedInvitation } from '../../../../lib/room/invitations/published-invitation.ts';
import { type PublishNeeds, publishInTime } from './publish-in-time.ts';

const NOT_SAVED = 'the relays did not save the group invitation';

/**
 * Publishes the invitation of a group link. Until this has resolved, the link opens nothing, so it must not be handed out
 * before.
 */
export async function publishGroupInvitation(
  parts: Omit<GroupInvitationParts, 'now'>,
  needs: PublishNeeds,
): Promise<void> {
  const event = encodePersistentInvitation({ ...parts, now: nowSeconds(needs.clock) });
  await publishInTime(event, NOT_SAVED, needs);
}

/**
 * Gives relays back what they may have lost. Each copy stays there for good, and every newcomer gets them all, so that another one
 * is signed only when it says more.
 */
export async function renewGroupInvitation(
  parts: Omit<GroupInvitationParts, 'now'>,
  newest: PublishedInvitation['newest'],
  needs: PublishNeeds,
): Promise<void> {
  if (newest && saysAll(newest.says, parts)) await publishInTime(newest.event, NOT_SAVED, needs);
  else await publishGroupInvitation(parts, needs);
}

/** Relays are only ever added, and the person's other devices may know of more. */
function saysAll(said: GroupInvitation, parts: Omit<GroupInvitationParts, 'now'>): boolean {
  const { secret, endsAt = null, destruct = false, relays, storage } = parts;
  return (
    toHex(said.secret) === toHex(secret) &&
    said.endsAt === endsAt &&
    said.destruct === destruct &&
    (relays ?? []).every((relay) => said.relays?.includes(relay)) &&
    (!storage || JSON.stringify(said.storage) === JSON.stringify(storage))
  );
}
