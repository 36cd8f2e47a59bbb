import { normalizeRelayUrlOrText } from '../../../lib/nostr/relay-url.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';

/**
 * Over which signers on other devices answer: the person's own relays, in their order. The public one comes second, since not
 * every signer reaches a relay of one's own, and some requests go to the first few only.
 */
export function signInRelays(own: readonly RelayDescription[], publicRelay: string | undefined): readonly string[] {
  const [first, ...others] = own.filter(({ read, write }) => read && write).map(({ url }) => url);
  const all = [first, publicRelay, ...others].filter((url) => url !== undefined);
  return [...new Set(all.map(normalizeRelayUrlOrText))];
}
