import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import type { CallDescriptor, Forwarder } from '../../room/wire/call-descriptor.ts';

/** The encrypted one comes first. */
const SCHEMES = ['wss:', 'ws:'];

/** The key of the forwarder that every device chooses, among those that are named in the room and can be reached. */
export function chooseForwarder(named: readonly Forwarder[], mayTry: (pubkey: string) => boolean): string | null {
  const [first] = named
    .flatMap(({ url, pubkey }) => {
      const rank = SCHEMES.indexOf(URL.parse(url)?.protocol ?? '');
      const isUsable = rank >= 0 && pubkey && isXOnlyPubkey(pubkey) && mayTry(pubkey);
      return isUsable ? [{ pubkey, place: `${rank} ${url} ${pubkey}` }] : [];
    })
    .sort((a, b) => (a.place < b.place ? -1 : 1));
  return first?.pubkey ?? null;
}

/** The offers of members who are present. Every member can decrypt what a forwarder passes on, so blocked ones may not name any. */
export function namedHere<Offer extends Pick<CallDescriptor, 'participant'>>(
  offers: readonly Offer[],
  here: readonly { readonly participant: string }[],
): readonly Offer[] {
  const people = new Set(here.map(({ participant }) => participant));
  return offers.filter(({ participant }) => people.has(participant));
}
