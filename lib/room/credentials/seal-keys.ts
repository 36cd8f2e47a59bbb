import { wipe } from '../../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { hexEquals } from '../hex.ts';
import { generateDeviceKeys } from './local-identity.ts';

/**
 * Copies for one device are encrypted to the seal key that its credential names. Each credential brings a new one, so that a
 * stolen device key alone opens nothing.
 */

/** Names the key that encrypted an event's copies, when it is not the key that signed the event. */
const SENDER_TAG = 'from';

/** Null as well when the credential names several, or none on the curve. */
export function credentialSealKey(credential: NostrEvent): string | null {
  const [seal, ...further] = credential.tags.filter(([name]) => name === 'seal');
  return further.length === 0 ? curveKey(seal?.[1]) : null;
}

/** A device without a seal key, or with another device's credential, gets its copies under its own key. */
export function deviceRecipientKey(devicePubkey: string, credential?: NostrEvent): string {
  const isItsOwn = credential && hexEquals(tagValue(credential, 'device') ?? '', devicePubkey);
  return (isItsOwn && credentialSealKey(credential)) || devicePubkey.toLowerCase();
}

type CopySender = {
  readonly secretKey: Uint8Array;
  /** Name it in the event. */
  readonly tags: readonly string[][];
  /** To be called once the copies are sealed. */
  done(): void;
};

/** With a key for this one event, whoever gets hold of the signer's later opens none of its copies. */
export function copySender(signerSk: Uint8Array, isOneTime = false): CopySender {
  if (!isOneTime) return { secretKey: signerSk, tags: [], done() {} };
  const { secretKey, pubkey } = generateDeviceKeys();
  return { secretKey, tags: [[SENDER_TAG, pubkey]], done: () => wipe(secretKey) };
}

/** Null when the event names its sender in a way that cannot be trusted. Its copies then stay closed. */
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
      // sealed to another of the keys
    }
  }
  return decryptNip44(payload, conversationKey(deviceSecretKey, senderPubkey));
}

const curveKey = (value: string | undefined): string | null =>
  value !== undefined && isXOnlyPubkey(value) ? value.toLowerCase() : null;
