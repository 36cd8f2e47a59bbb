import { npubEncode } from 'nostr-tools/nip19';

/** Enough of a public key to recognise it. */
export function shortKey(pubkey: string): string {
  const npub = npubEncode(pubkey);
  return `${npub.slice(0, 10)}…${npub.slice(-4)}`;
}

/** Anybody on a board can write what others are called there: where it matters, the key stands beside it. */
export const personName = (pubkey: string, names: Readonly<Record<string, string>>): string =>
  names[pubkey] ?? shortKey(pubkey);
