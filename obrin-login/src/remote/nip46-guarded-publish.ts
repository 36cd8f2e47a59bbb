import type { Clock } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { RelayClient, RelayFailure } from '../../../lib/nostr/relay-client.ts';
import { guardSends } from '../../../lib/nostr/socket-wrappers.ts';
import type { Nip46RequestGuard } from './remote-types.ts';

const MOST_RELAYS = 16;

/** A caller's test that cannot tell any more is no permission. */
export function isCurrent(guard: Pick<Nip46RequestGuard, 'current'>): boolean {
  try {
    return guard.current() === true;
  } catch {
    return false;
  }
}

/**
 * Sends one request over connections of its own, which carry nothing once the caller is no longer current. Resolves when a
 * relay took the event, and also when one may have it without saying so.
 */
export async function publishWhileCurrent(
  event: NostrEvent,
  relays: readonly string[],
  guard: Pick<Nip46RequestGuard, 'current' | 'openSocket'>,
  clock: Clock,
  ended: AbortSignal,
): Promise<void> {
  if (relays.length > MOST_RELAYS) throw new Error('nip46-request-invalid-carrier');
  const openSocket = guardSends(guard.openSocket, () => !ended.aborted && isCurrent(guard));
  const clients: RelayClient[] = [];
  const closeAll = () => {
    for (const client of clients) client.close();
  };
  ended.addEventListener('abort', closeAll, { once: true });
  const attempts = relays.map(
    (url) =>
      new Promise<void>((resolve, reject) => {
        const failed = (failure: unknown) => (isUnknown(failure) ? resolve() : reject(failure));
        const client: RelayClient = new RelayClient({
          url,
          openSocket,
          clock,
          onOpen: () => void client.publish(event).then(resolve, failed),
          onEnd: reject,
        });
        clients.push(client);
      }),
  );
  try {
    await Promise.any(attempts);
  } finally {
    ended.removeEventListener('abort', closeAll);
    closeAll();
  }
}

/** Some relays hand such events on without a word. */
const isUnknown = (failure: unknown) => failure instanceof RelayFailure && failure.kind === 'publish-timeout';
