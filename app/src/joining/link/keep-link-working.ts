import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { publishGroupInvitation } from './publish-group-invitation.ts';

const AGAIN_MS = 6 * 60 * 60 * 1000;

/**
 * A group link should open its room for years, and relays forget. Whoever made the link brings it back to them while they are
 * in the room. Gives the end of that.
 */
export function keepLinkWorking(
  { invitation, inviterSk, secret, relays, policy, endsAt, destruct }: RoomAccess,
  needs: { readonly transport: Transport; readonly clock: Clock },
): () => void {
  // a room with a members list has no use for a link that admits everybody
  if (!invitation?.persistent || !inviterSk || policy?.members) return () => {};
  const publish = () =>
    void publishGroupInvitation({ invitation, inviterSk, secret, relays, endsAt, destruct }, needs).catch((error) =>
      console.info('The room’s link was not renewed, and will be later:', error),
    );
  publish();
  return every(needs.clock, AGAIN_MS, publish);
}
