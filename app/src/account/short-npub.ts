import { npubEncode } from 'nostr-tools/nip19';

const known = new Map<string, string>();

/** Made once for each person: a search through thousands of them would wait for nothing else. */
export function npubOf(pubkey: string): string {
  const npub = known.get(pubkey) ?? npubEncode(pubkey);
  known.set(pubkey, npub);
  return npub;
}

/** How a person without a name is shown: enough of the public key to recognise it. */
export function shortNpub(pubkey: string): string {
  const npub = npubOf(pubkey);
  return `${npub.slice(0, 10)}…${npub.slice(-4)}`;
}
