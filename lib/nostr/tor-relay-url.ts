import { checkOnionHost } from './onion-host.ts';
import { checkPlainUrl, LONGEST_URL } from './relay-url.ts';

/** Checks the address of a relay that is an onion service. Throws the sentence that is shown. */
export function checkTorRelayUrl(text: string): string {
  const trimmed = text.trim();
  if (!trimmed || text.length > LONGEST_URL || !URL.canParse(trimmed)) throw new Error('relay URL is invalid');
  const url = new URL(trimmed);
  if (url.protocol !== 'ws:' && url.protocol !== 'wss:') throw new Error('Tor-only relays must use ws:// or wss://');
  checkOnionHost(url.hostname);
  checkPlainUrl(url);
  return url.href;
}
