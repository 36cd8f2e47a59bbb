import { wipe } from '../../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { hexEquals } from '../hex.ts';
import { generateDeviceKeys } from './local-identity.ts';

/**
 * Copies for one device are encrypted to the seal key that its credential names. Each credential has a new one, so that a
 * stolen device key alone opens no copy.
 */

/** Names the key that encrypted an event's copies, when it is not the key that signed the event. */
const SENDER_TAG = 'from';

/** Also null when the credential names several keys, or an invalid one. */
export function credentialSealKey(credential: NostrEvent): string | null {
  const [seal, ...further] = credential.tags.filter(([name]) => name === 'seal');
  return further.length === 0 ? curveKey(seal?.[1]) : null;
}

/** The key for copies to a device. Without a seal key, or with another device's credential, it is the device's own key. */
export function deviceRecipientKey(devicePubkey: string, credential?: NostrEvent): string {
  const isItsOwn = credential && hexEquals(tagValue(credential, 'device') ?? '', devicePubkey);
  return (isItsOwn && credentialSealKey(credential)) || devicePubkey.toLowerCase();
}

type CopySender = {
  readonly secretKey: Uint8Array;
  /** Add these tags to the event, because they name the sender's key. */
  readonly tags: readonly string[][];
  /** Call this after the copies have been sealed. */
  done(): void;
};

/**
 * The key that seals an event's copies. With a key for this one event, the signer's key does not open them if it is stolen
 * later.
 */
export function copySender(signerSk: Uint8Array, isOneTime = false): CopySender {
  if (!isOneTime) return { secretKey: signerSk, tags: [], done() {} };
  const { secretKey, pubkey } = generateDeviceKeys();
  return { secretKey, tags: [[SENDER_TAG, pubkey]], done: () => wipe(secretKey) };
}

/** Null when the event names the sender of its copies in an invalid way. The copies then stay closed. */
export function eventSender(event: NostrEvent): string | null {
  const [sender, ...further] = event.tags.filter(([name]) => name === SENDER_TAG);
  if (!sender) return event.pubkey.toLowerCase();
  return further.length === 0 ? curveKey(sender[1]) : null;
}

export const encryptToDevice = (
  text: string,
  senderSecretKey: Uint8Array,
  devicePubkey: string,
  credential?: NostrEvent,
): string => encryptNip44(text, conversationKey(senderSecretKey, deviceRecipientKey(devicePubkey, credential)));

/** Throws when the copy is not for this device. */
export function decryptFromSender(
  payload: string,
  senderPubkey: string,
  deviceSecretKey: Uint8Array,
  sealSecretKeys: readonly Uint8Array[] = [],
): string {
  for (const secretKey of sealSecretKeys) {
    try {
      return decryptNip44(payload, conversationKey(secretKey, senderPubkey));
    } catch {
      // the copy was sealed for another of the keys
    }
  }
  return decryptNip44(payload, conversationKey(deviceSecretKey, senderPubkey));
}

const curveKey = (value: string | undefined): string | null =>
  value !== undefined && isXOnlyPubkey(value) ? value.toLowerCase() : null;
