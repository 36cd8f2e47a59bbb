import { isRecord } from '../../check.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';

/**
 * Publishes an answer for which another device waits. While every relay asks for a pause, a pool drops such an event without an
 * error. Here that is an error, so that nothing reports an answer as sent that never left.
 */
export async function publishNow(transport: Pick<Transport, 'publish'>, event: NostrEvent): Promise<void> {
  const outcome = await transport.publish(event);
  if (isRecord(outcome) && outcome.held === true) throw new Error('every relay asked this device to slow down');
}
