import { createHash } from 'node:crypto';
import { encrypt, getConversationKey } from 'nostr-tools/nip44';
import { getPublicKey } from 'nostr-tools/pure';
import type { Seconds } from '../lib/flow/clock.ts';

/** What a signer is asked for: the key with this number, for one device. */
export type Provision = {
  readonly personKey: Uint8Array;
  readonly device: string;
  readonly index: number;
  readonly nonce: string;
  readonly expiry: Seconds;
};

/** Answers as a signer that derives such keys from the person’s own: the same number gives the same key, sealed to the device. */
export function handOutRendezvousKey({ personKey, device, index, nonce, expiry }: Provision): string {
  const secretKey = createHash('sha256').update(personKey).update(`rendezvous ${index}`).digest();
  const [p, rz] = [getPublicKey(personKey), getPublicKey(secretKey)];
  const terms = { v: 1, p, d: device, rz, u: 'rendezvous', i: index, n: nonce, e: expiry };
  const child = JSON.stringify({ ...terms, k: secretKey.toString('base64url') });
  return JSON.stringify({ ...terms, c: encrypt(child, getConversationKey(secretKey, device)) });
}
