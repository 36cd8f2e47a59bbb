import { isRecord } from '../../check.ts';
import { sha256 } from '../../crypto/hash.ts';
import { decryptNip44 } from '../../crypto/nip44.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { hexEquals } from '../hex.ts';

/** What a device says to the room, and a check that it was that device. */
export type SealedStatement = {
  readonly content: unknown;
  /** `at` is the time in the statement itself. */
  isFrom(device: string, at: number): boolean;
};

const LONGEST_BODY = 131_072;
const SIGNATURE = /^[0-9a-f]{128}$/;

/**
 * Opens a statement that was sealed with a key of the room. It comes in one of two forms: in an event that the device signs,
 * or, to hide the device from relays, in one of a throwaway key with the device's signature inside.
 */
export function openStatement(
  event: NostrEvent,
  { roomId, key, label }: { readonly roomId: string; readonly key: Uint8Array; readonly label: string },
): SealedStatement | null {
  try {
    const content: unknown = JSON.parse(decryptNip44(event.content, key));
    if (!isRecord(content)) return null;
    if (!('v' in content)) return { content, isFrom: (device) => hexEquals(event.pubkey, device) };

    const { v, body, sig } = content;
    if (v !== 2 || Object.keys(content).length !== 3) return null;
    if (typeof body !== 'string' || body.length > LONGEST_BODY) return null;
    if (typeof sig !== 'string' || !SIGNATURE.test(sig)) return null;
    return {
      content: JSON.parse(body),
      isFrom: (device, at) =>
        at === event.created_at && verifyDigest(sig, statementDigest(event, label, roomId, body), device),
    };
  } catch {
    return null; // it was sealed with another key, or is not JSON
  }
}

/** What the device signs of a statement in another key's event: its text, and the place and time for which it is valid. */
export function statementDigest(
  event: Pick<NostrEvent, 'tags' | 'pubkey' | 'created_at'>,
  label: string,
  roomId: string,
  body: string,
): Uint8Array {
  const place = [label, roomId, tagValue(event, 'd') ?? '', event.pubkey].map((part) => part.toLowerCase());
  return sha256([...place, event.created_at, body].join(':'));
}
