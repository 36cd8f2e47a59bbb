import { isRecord } from '../../check.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';

/**
 * For answers that somebody waits for. While every relay asks for a pause, a pool drops such an event and reports no failure:
 * here that counts as one, so that nobody is told of an answer that never left.
 */
export async function publishNow(transport: Pick<Transport, 'publish'>, event: NostrEvent): Promise<void> {
  const outcome = await transport.publish(event);
  if (isRecord(outcome) && outcome.held === true) throw new Error('every relay asked this device to slow down');
}
