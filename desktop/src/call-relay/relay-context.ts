import { isHexKey, isRecord } from '../../../lib/check.ts';
import type { RelayContext } from '../../../lib/desktop-bridge.ts';

const LONGEST_URL = 512;
const MOST_RELAYS = 32;

/** Reads what the page tells about the account on screen. Null when that is no record. */
export function sanitiseRelayContext(value: unknown): RelayContext | null {
  if (!isRecord(value)) return null;
  const { participant, relays, handPaired } = value;
  const isUrl = (url: unknown): url is string => typeof url === 'string' && url.length <= LONGEST_URL;
  return {
    ...(isHexKey(participant) && { participant }),
    relays: Array.isArray(relays) ? relays.filter(isUrl).slice(0, MOST_RELAYS) : [],
    handPaired: handPaired === true,
  };
}
