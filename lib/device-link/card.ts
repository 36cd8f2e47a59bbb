import { readNodeCard } from '../contact-cards/node-card.ts';
import { fromHex } from '../crypto/bytes.ts';
import { toBase32 } from '../nostr/onion-host.ts';

/** The stored card of a paired server. Its texts are hex or decimal numbers. */
type PairedCard = {
  readonly card: string;
  readonly cardSerial: string;
  readonly cardVerifiedAt: string;
};

const SHORTEST_CARD = 126;
const LONGEST_CARD = 4096;
const CARD_TEXT = new RegExp(`^(?:[0-9a-f]{2}){${SHORTEST_CARD},${LONGEST_CARD}}$`);

/** "TVT1" and the version. */
const BEGINNING = [0x54, 0x56, 0x54, 0x31, 1];
const KEY_AT = BEGINNING.length;
const KEY_BYTES = 32;

/** The last letter has only a single bit of the key. */
const NODE = '[a-z2-7]{51}[aq]';
const NODE_NAME = new RegExp(`^${NODE}$`);
const EVENT_URL = new RegExp(`^ws://(${NODE})/events$`);

/**
 * The address of a home server's relay. The card is only used to identify the server, so its signature and date are not
 * checked.
 */
export function tovrelCardEndpoint(card: Uint8Array): string {
  const isCard = card.length >= SHORTEST_CARD && card.length <= LONGEST_CARD;
  if (!isCard || !BEGINNING.every((byte, at) => card[at] === byte)) throw new Error('Invalid Tovrel card.');
  return boxEventsUrl(card.subarray(KEY_AT, KEY_AT + KEY_BYTES));
}

/** The address of a home server's relay, from the server's key. */
export const boxEventsUrl = (key: Uint8Array): string => `ws://${toBase32(key)}/events`;

/** The key of a paired witness. Its card may have expired since, as long as it was valid when the witness was paired. */
export function verifyWitnessCard({ card, cardSerial, cardVerifiedAt }: PairedCard): string {
  const verifiedAt = Number(cardVerifiedAt);
  // each number has only one valid text
  const isKnownTime = Number.isSafeInteger(verifiedAt) && verifiedAt >= 0 && String(verifiedAt) === cardVerifiedAt;
  const read = isKnownTime && CARD_TEXT.test(card) ? readNodeCard(fromHex(card), verifiedAt) : null;
  if (read?.ok && String(read.card.serial) === cardSerial) return read.card.nodeId;
  throw new Error('The paired witness identity could not be verified.');
}

export const isNodeName = (value: unknown): value is string => typeof value === 'string' && NODE_NAME.test(value);

/** The server in an address. Null for a server that the device link cannot find. */
export const nodeOfEventUrl = (url: string): string | null => EVENT_URL.exec(url)?.[1] ?? null;
