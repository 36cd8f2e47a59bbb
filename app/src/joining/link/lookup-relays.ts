import { cleanRelayUrls } from '../../../../lib/nostr/relay-url.ts';
import type { RelayConnections } from '../../relays/relay-connections.ts';

/** Where the room of a link is looked for, beside the relays that the link names. All addresses are in their one spelling. */
export type LookupRelays = {
  /** The person's own, for a link that names none. */
  own(): readonly string[];
  /** Those to ask when these do not have the invitation. */
  after(asked: readonly string[]): readonly string[];
};

export function createLookupRelays(
  { choices, circle }: Pick<RelayConnections, 'choices' | 'circle'>,
  builtIn: readonly string[],
): LookupRelays {
  const own = () => choices.effective('default').flatMap(({ url, read }) => (read ? url : []));
  const isCircle = (relay: string) => circle.has(relay);
  return {
    own,
    after(asked) {
      // what people have on a box of their own is nobody else's business
      if (asked.some(isCircle)) return [];
      return cleanRelayUrls([...own(), ...builtIn]).filter((relay) => !asked.includes(relay) && !isCircle(relay));
    },
  };
}
