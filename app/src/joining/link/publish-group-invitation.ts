import { nowSeconds } from '../../../../lib/flow/clock.ts';
import {
  encodePersistentInvitation,
  type GroupInvitationParts,
} from '../../../../lib/room/invitations/group-invitation.ts';
import { type PublishNeeds, publishInTime } from './publish-in-time.ts';

/** Until this has resolved, a group link opens nothing: nobody should get it before. */
export async function publishGroupInvitation(
  parts: Omit<GroupInvitationParts, 'now'>,
  needs: PublishNeeds,
): Promise<void> {
  const event = encodePersistentInvitation({ ...parts, now: nowSeconds(needs.clock) });
  await publishInTime(event, 'the relays did not save the group invitation', needs);
}
