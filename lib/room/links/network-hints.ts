import { isSafeRelayUrl } from '../../nostr/relay-url.ts';

/** A link says where to look for its room: at which relays, and with which servers that help calls to connect. */
export const MAX_RELAY_HINTS = 8;
const MAX_ICE_HINTS = 8;
const MAX_NETWORK_HINT_LENGTH = 2048;

const ICE_SCHEME = /^(?:stuns?|turns?):/i;

const isSafeIceUrl = (url: string): boolean => url.length <= MAX_NETWORK_HINT_LENGTH && ICE_SCHEME.test(url);

/**
 * Unsafe hints are dropped without an error. This program writes no list that is too long, so such a link is refused before
 * anything is read.
 */
export function assertNetworkHintBounds(relays: unknown, iceUrls: unknown): void {
  if (Array.isArray(relays) && relays.length > MAX_RELAY_HINTS) {
    throw new Error('join URL carries too many relay hints');
  }
  if (Array.isArray(iceUrls) && iceUrls.length > MAX_ICE_HINTS) throw new Error('join URL carries too many ICE hints');
}

export const safeRelayUrls = (list: unknown): readonly string[] => safeHints(list, isSafeRelayUrl, MAX_RELAY_HINTS);

export const safeIceUrls = (list: unknown): readonly string[] => safeHints(list, isSafeIceUrl, MAX_ICE_HINTS);

function safeHints(list: unknown, isSafe: (url: string) => boolean, limit: number): readonly string[] {
  if (!Array.isArray(list)) return [];
  const safe = list.filter((hint): hint is string => typeof hint === 'string' && isSafe(hint));
  return [...new Set(safe)].slice(0, limit);
}
