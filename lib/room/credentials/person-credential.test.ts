/*
 * Issues a person credential through a signer that dates events too early, and checks which
 * lifetime is signed in the end, or that the second refusal is final.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type EventSigner, signEvent } from '../../nostr/event.ts';
import { issuePersonCredential } from './person-credential.ts';

const now = 1_767_225_600;
const [personKey, deviceKey] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const devicePubkey = publicKeyOf(deviceKey);

// The first request is for 2,588,400 s, an hour below the limit of 2,592,000 s. A delay of 3600 s
// just fits. One second more leads to the second request, for 2,584,800 s, which bears a delay of
// up to 7200 s.
test.each([
  [0, 2_588_400],
  [3600, 2_588_400],
  [3601, 2_584_800],
  [7201, null],
])('a signer whose clock is %i s slow is asked again for a shorter time', async (behind, lifetime) => {
  const signer: EventSigner = {
    pubkey: publicKeyOf(personKey),
    signEvent: async (event) => signEvent({ ...event, created_at: event.created_at - behind }, personKey),
  };
  const issued = issuePersonCredential({ identity: signer, devicePubkey, now });
  if (lifetime === null) await expect(issued).rejects.toThrow('person credential pairing failed after one retry');
  else expect((await issued).tags[2]).toEqual(['expiration', String(now + lifetime)]);
});
