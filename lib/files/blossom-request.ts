import { toBase64, utf8 } from '../crypto/bytes.ts';
import type { NostrEvent, UnsignedEvent } from '../nostr/event.ts';

/** Signed for one action on one blob. */
export const BLOSSOM_AUTH_KIND = 24242;

const MAX_REASON_LENGTH = 200;
const GET_TOKEN_SECONDS = 120;

export const blossomAuthorizationHeader = (event: NostrEvent): string =>
  `Nostr ${toBase64(utf8(JSON.stringify(event)))}`;

/** A file server learns as little as can be about who asks, and nobody else gets the authorisation. */
export const serverRequest = (signal: AbortSignal | undefined) =>
  ({
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    cache: 'no-store',
    redirect: 'error',
    signal: signal ?? null,
  }) as const satisfies RequestInit;

/** Nobody reads the rest of the answer: frees the connection. */
export function discard(response: Response | null): void {
  void response?.body?.cancel().catch(() => {});
}

/** Whether the server says that it no longer has this file. Rejects when it is not reached. */
export async function hasDropped(
  url: string,
  { fetch, signal }: { readonly fetch: typeof globalThis.fetch; readonly signal: AbortSignal },
): Promise<boolean> {
  const answer = await fetch(url, { ...serverRequest(signal), method: 'HEAD' });
  discard(answer);
  return answer.status === 404 || answer.status === 410;
}

/** What the server says about its refusal, fit to be shown; may be empty. */
export const serverReason = ({ headers }: Response): string =>
  (headers.get('X-Reason') ?? '')
    .replace(/\p{Cc}/gu, ' ')
    .trim()
    .slice(0, MAX_REASON_LENGTH);

/** To read one file where only some devices may. */
export function getAuthorisation(hash: string, host: string, now: number): UnsignedEvent {
  // a node whose clock is a little behind would refuse what comes from its future
  const created_at = Math.max(0, now - 1);
  const tags = [
    ['t', 'get'],
    ['expiration', String(created_at + GET_TOKEN_SECONDS)],
    ['server', host],
    ['x', hash],
  ];
  return { kind: BLOSSOM_AUTH_KIND, created_at, tags, content: `Get blob ${hash}` };
}
