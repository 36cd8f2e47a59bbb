/*
 * Publishes a request that proves knowledge of the code, and waits for a grant that
 * `openPairingGrant` accepts for this device. The subscription is set up before the first request
 * goes out, so that a quick answer is not missed. The device key signs the request, and its public
 * key is what the credential must name.
 */
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask } from '../asking/ask.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { encodePairingRequest, openPairingGrant, type PairedRoom } from './pairing-wire.ts';

export type PairingOptions = PairedRoom & {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly code: Uint8Array;
  /** The person whose device this is, from the link. Links of older versions do not name them: then any member could answer. */
  readonly person: string | null;
  readonly deviceSk: Uint8Array;
  readonly signal?: AbortSignal | undefined;
};

const LONGEST_WAIT_MS = 60_000;
const ASK_AGAIN_MS = 2000;

/** Asks the person's other device for a credential for the room. */
export async function requestDevicePairing(options: PairingOptions): Promise<NostrEvent> {
  const { transport, clock, roomId, person, deviceSk, signal } = options;
  const device = publicKeyOf(deviceSk);
  const filter = { kinds: [ROOM_EVENT_KINDS.PAIRING_GRANT], '#d': [roomId], '#p': [device] };
  const patience = {
    clock,
    timeoutMs: LONGEST_WAIT_MS,
    tooLate: () => new Error('pairing timed out'),
    cancel: signal && { signal, error: () => new DOMException('pairing cancelled', 'AbortError') },
  };
  return ask<NostrEvent>(patience, (wait) => {
    wait.subscribe(transport, [filter], (event) => {
      // Null leaves the wait open, so a grant that names another person or device does not end it.
      const credential = openPairingGrant(event, options, { device, person, now: nowSeconds(clock) });
      if (credential) wait.answer(credential);
    });
    // Built anew for each sending, so that a repeated request carries the current time.
    const request = () => encodePairingRequest(options, { ...options, now: nowSeconds(clock) });
    wait.send(() => transport.publish(request()), ASK_AGAIN_MS);
  });
}
