import { toBase32 } from '../nostr/onion-host.ts';

const SHORTEST_CARD = 126;
const LONGEST_CARD = 4096;

/** "TVT1" and the version. */
const BEGINNING = [0x54, 0x56, 0x54, 0x31, 1];
const KEY_AT = BEGINNING.length;
const KEY_BYTES = 32;

/** The last letter holds a single bit of the key. */
const NODE = '[a-z2-7]{51}[aq]';
const NODE_NAME = new RegExp(`^${NODE}$`);
const EVENT_URL = new RegExp(`^ws://(${NODE})/events$`);

/** The address of a home server's relay. It only names the server: neither signature nor date of the card are looked at. */
export function tovrelCardEndpoint(card: Uint8Array): string {
  const isCard = card.length >= SHORTEST_CARD && card.length <= LONGEST_CARD;
  if (!isCard || !BEGINNING.every((byte, at) => card[at] === byte)) throw new Error('Invalid Tovrel card.');
  return `ws://${toBase32(card.subarray(KEY_AT, KEY_AT + KEY_BYTES))}/events`;
}

export const isNodeName = (value: unknown): value is string => typeof value === 'string' && NODE_NAME.test(value);

/** The server that an address names; null for one that the device link does not find. */
export const nodeOfEventUrl = (url: string): string | null => EVENT_URL.exec(url)?.[1] ?? null;
