const MOST_RELAYS = 16;
const LONGEST_URL = 2048;

/** The relays through which both ends of a device link find each other, normalised and without repeats. */
export function checkTovrelRelays(relays: readonly string[]): readonly string[] {
  if (relays.length < 1 || relays.length > MOST_RELAYS) {
    throw new Error('Choose between one and sixteen Tovrel relays.');
  }
  return [...new Set(relays.map(checkRelay))];
}

function checkRelay(text: string): string {
  const { protocol, username, password, hash, href } = new URL(text);
  if (text.length > LONGEST_URL || protocol !== 'wss:' || username || password || hash) {
    throw new Error('Tovrel relays must use wss:// without credentials or fragments.');
  }
  return href;
}
