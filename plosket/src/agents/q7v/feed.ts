/*
 * Reads one observation over HTTP from this computer. The address is checked, the body is read as
 * a stream up to a byte limit, and the parsed JSON goes through checkQ7vObservation before a
 * caller sees it. A failure at one of these steps rejects the promise, so a caller gets a whole
 * checked observation or none.
 */
import { demand } from '../../../../lib/board/agents/checks.ts';
import { checkQ7vObservation, type Q7vObservation } from './observation.ts';

const LONGEST_ADDRESS = 2048;
const PATH = /^\/plosket-observation\/[0-9a-f]{64}$/;
const MOST_BYTES = 262_144;

/** Checks the address of a feed about one card, at the dashboard on this computer. Throws for every other address. */
export function checkQ7vFeedAddress(text: string): URL {
  demand(text.length <= LONGEST_ADDRESS, 'Q7V feed address is too long.');
  const address = new URL(text);
  const { origin, protocol, hostname, port, username, password, search, hash, pathname } = address;
  const isLocal = protocol === 'http:' && hostname === '127.0.0.1' && port !== '';
  // an empty query or fragment is one as well
  const isPlain = !username && !password && !search && !hash && text === origin + pathname;
  demand(
    isLocal && isPlain && PATH.test(pathname),
    'Paste the read-only Plosket feed address from Q7V, not its dashboard address.',
  );
  return address;
}

export type FeedNeeds = {
  readonly boardId: string;
  readonly cardId: string;
  readonly fetch: typeof fetch;
  readonly nowMs: () => number;
};

/** Reads the feed, and tells the dashboard nothing. */
export async function fetchQ7vObservation(
  address: URL,
  { boardId, cardId, fetch, nowMs }: FeedNeeds,
  signal: AbortSignal,
): Promise<Q7vObservation> {
  // The address is checked again because a caller can pass any URL. A redirect fails, since it
  // would lead to an address that was not checked. A network failure and an abort both become null
  // and end in the same message below.
  const response = await fetch(checkQ7vFeedAddress(address.href), {
    signal,
    credentials: 'omit',
    redirect: 'error',
    referrerPolicy: 'no-referrer',
    cache: 'no-store',
  }).catch(() => null);
  // "application/json; charset=utf-8" becomes "application/json".
  const type = response?.headers.get('Content-Type')?.split(';')[0]?.trim().toLowerCase();
  if (!response?.ok || type !== 'application/json') {
    throw new Error(
      'Q7V feed unavailable. Check the running dashboard, card binding and browser local-network permission.',
    );
  }
  if (!response.body) throw new Error('Empty Q7V observation');
  const text = await readText(response.body);
  return checkQ7vObservation(JSON.parse(text), { boardId, cardId }, nowMs());
}

async function readText(body: ReadableStream<Uint8Array>): Promise<string> {
  const reader = body.getReader();
  // Malformed UTF-8 throws instead of turning into replacement characters.
  const decoder = new TextDecoder('utf-8', { fatal: true });
  let [text, length] = ['', 0];
  try {
    for (;;) {
      const { done, value } = await reader.read();
      // The last decode has no stream option, so a body that ends in the middle of a character
      // throws.
      if (done) return text + decoder.decode();
      // Bytes are counted before they are decoded, so text over the limit is never added.
      length += value.length;
      demand(length <= MOST_BYTES, 'Q7V observation exceeds 256 KiB');
      text += decoder.decode(value, { stream: true });
    }
  } finally {
    // This stops the rest of the download when the limit or the decoder threw. Its own failure is
    // swallowed, or it would replace that first error.
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}
