import type { RelayPool } from '../../nostr/relay-pool.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';

/** One of a board's relays. Each has a pool of its own, so that it can be told which of them holds what, and which is away. */
export type BoardRelay = {
  /** The address as the board writes it. */
  readonly address: string;
  /** The address as the relay pool writes it. The two must never be compared. */
  readonly url: string;
  readonly pool: RelayPool;
};

const MOST_RELAYS = 16;

/** Gives each address once, as boards write it. */
export function checkRelayAddresses(list: readonly unknown[]): readonly string[] {
  const addresses = new Set(
    list.map((each) => {
      const address = canonicalEndpoint(each, 'relay');
      if (address === null) throw new Error('Invalid query relay');
      return address;
    }),
  );
  if (addresses.size === 0 || addresses.size > MOST_RELAYS) {
    throw new Error('Stored query needs one to sixteen relays');
  }
  return [...addresses];
}
