import type { Clock } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { NoRelayReachedError } from '../../../../lib/nostr/relay-publisher.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';

export type PublishNeeds = {
  /** It should stay open a while longer: this resolves with the first relay, and the others make the event last. */
  readonly transport: Pick<Transport, 'publish'>;
  readonly clock: Clock;
};

const LONGEST_WAIT_MS = 15_000;

export async function publishInTime(
  event: NostrEvent,
  tooLate: string,
  { transport, clock }: PublishNeeds,
): Promise<void> {
  await new Promise<unknown>((resolve, reject) => {
    const stopWaiting = clock.later(() => reject(new NoRelayReachedError(tooLate)), LONGEST_WAIT_MS);
    transport.publish(event).finally(stopWaiting).then(resolve, reject);
  });
}
