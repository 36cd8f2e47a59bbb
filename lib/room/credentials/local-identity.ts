import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type EventSigner, signEvent } from '../../nostr/event.ts';

/** The key pair of a device, or of a device's seal. */
export type DeviceKeys = { readonly secretKey: Uint8Array; readonly pubkey: string };

export function generateDeviceKeys(): DeviceKeys {
  const secretKey = newSecretKey();
  return { secretKey, pubkey: publicKeyOf(secretKey) };
}

/**
 * Signs with a key that this program holds itself. The caller still owns the secret: after wiping it, no more events can be
 * signed.
 */
export const localIdentity = (secretKey: Uint8Array): EventSigner => ({
  pubkey: publicKeyOf(secretKey),
  signEvent: async (event) => signEvent(event, secretKey),
});
