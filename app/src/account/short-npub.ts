import { npubEncode } from 'nostr-tools/nip19';

/** How a person without a name is shown: enough of the public key to recognise it. */
export function shortNpub(pubkey: string): string {
  const npub = npubEncode(pubkey);
  return `${npub.slice(0, 10)}…${npub.slice(-4)}`;
}
