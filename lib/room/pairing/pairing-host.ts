import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { publishNow } from '../asking/publish-now.ts';
import { createDeviceCredential } from '../credentials/device-credential.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { encodePairingGrant, openPairingRequest, type PairedRoom } from './pairing-wire.ts';

export type PairingHostOptions = PairedRoom & {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly code: Uint8Array;
  readonly deviceSk: Uint8Array;
  /** Signs the new device's credential. */
  readonly identity: EventSigner;
  /** Called once for each device. */
  readonly approve: (device: string) => Promise<boolean>;
  readonly onPaired?: ((device: string) => void) | undefined;
  /**
   * An approved device did not get its credential. The device, and so the signer, is asked again every two seconds until this
   * is closed.
   */
  readonly onFailed?: ((device: string, error: unknown) => void) | undefined;
};

const PASS_SECONDS = 12 * 60 * 60;
const MOST_DEVICES = 32;

/** Answers this person's other devices until it is closed. */
export function hostDevicePairing(options: PairingHostOptions): { close(): void } {
  const { transport, roomId, code, deviceSk, approve } = options;
  const approved = new Map<string, boolean>();
  const inHand = new Set<string>();
  let closed = false;

  async function take(event: NostrEvent): Promise<void> {
    const device = closed ? null : openPairingRequest(event, options, code);
    if (!device || inHand.has(device) || approved.get(device) === false) return;
    const isNew = !approved.has(device);
    // the person is asked about one device at a time
    if (isNew && (inHand.size > 0 || approved.size >= MOST_DEVICES)) return;
    inHand.add(device);
    try {
      if (isNew) {
        approved.set(device, false); // a question that fails counts as a no
        approved.set(device, await approve(device));
      }
      if (closed || !approved.get(device)) return;
      const credential = await issuePass(device);
      if (closed) return;
      await publishNow(transport, encodePairingGrant(options, credential, deviceSk));
      if (!closed) options.onPaired?.(device);
    } catch (error) {
      console.warn('device pairing: a device got no pass:', error);
      if (!closed) options.onFailed?.(device, error);
    } finally {
      inHand.delete(device);
    }
  }

  function issuePass(devicePubkey: string): Promise<NostrEvent> {
    const now = nowSeconds(options.clock);
    const expiresAt = Math.min(now + PASS_SECONDS, options.endsAt ?? Number.POSITIVE_INFINITY);
    return createDeviceCredential({ identity: options.identity, devicePubkey, roomId, expiresAt, now });
  }

  const filter = { kinds: [ROOM_EVENT_KINDS.PAIRING_REQUEST], '#d': [roomId] };
  const unsubscribe = transport.subscribe([filter], (event) => void take(event));
  return {
    close() {
      closed = true;
      unsubscribe();
    },
  };
}
