import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { NoRelayReachedError } from '../../../../lib/nostr/relay-publisher.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import {
  encodePersistentInvitation,
  type GroupInvitationParts,
} from '../../../../lib/room/invitations/group-invitation.ts';

type Needs = {
  /** It should stay open a while longer: this resolves with the first relay, and the others make the link last. */
  readonly transport: Transport;
  readonly clock: Clock;
};

const LONGEST_WAIT_MS = 15_000;

/** Until this has resolved, a group link opens nothing: nobody should get it before. */
export async function publishGroupInvitation(
  parts: Omit<GroupInvitationParts, 'now'>,
  { transport, clock }: Needs,
): Promise<void> {
  const event = encodePersistentInvitation({ ...parts, now: nowSeconds(clock) });
  await new Promise<unknown>((resolve, reject) => {
    const tooLate = new NoRelayReachedError('the relays did not save the group invitation');
    const stopWaiting = clock.later(() => reject(tooLate), LONGEST_WAIT_MS);
    transport.publish(event).finally(stopWaiting).then(resolve, reject);
  });
}
