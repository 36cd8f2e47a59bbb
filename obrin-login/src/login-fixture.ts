import { fromHex } from '../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { signEvent, type UnsignedEvent } from '../../lib/nostr/event.ts';

/** What several tests of signing in need. */

export const SECRET_1 = `${'0'.repeat(63)}1`;
export const NSEC_1 = 'nsec1qqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqsmhltgl';
export const PUBKEY_1 = '79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798';
export const PUBKEY_2 = 'c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5';

/** What a signer extension puts on the page. It gives its key in capitals, as some do. */
export function fakeExtension(secret = SECRET_1) {
  const secretKey = fromHex(secret);
  return {
    getPublicKey: async () => publicKeyOf(secretKey).toUpperCase(),
    signEvent: async (event: UnsignedEvent) => signEvent(event, secretKey),
  };
}

/** What `login` needs of the world when nobody is reached over it. */
export const APART = {
  origin: 'https://app.example',
  callback: 'https://app.example/',
  signerApp: 'https://signer.example',
  relayUrls: ['wss://r.example/'],
  random: () => 0,
  openSocket(): never {
    throw new Error('no relay is asked here');
  },
};
