import { v2 } from 'nostr-tools/nip44';
import { isRecord } from '../check.ts';

/** NIP-44 version 2. The keys of rooms, epochs and channels are used as conversation keys directly. */

/** The key that two people share. Both sides derive the same one. */
export const conversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  v2.utils.getConversationKey(secretKey, pubkey);

/** Only tests pass a nonce. */
export const encryptNip44 = (text: string, key: Uint8Array, nonce?: Uint8Array): string => v2.encrypt(text, key, nonce);

/** Throws when the payload is damaged or meant for another key. */
export const decryptNip44 = (payload: string, key: Uint8Array): string => v2.decrypt(payload, key);

/** Opens a sealed JSON object. Null when it is damaged, sealed with another key, or not an object. */
export function openNip44Object(payload: string, key: Uint8Array): Readonly<Record<string, unknown>> | null {
  try {
    const value: unknown = JSON.parse(decryptNip44(payload, key));
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
