import { concatBytes, fromUtf8, randomBytes, toBase64, toBase64url, toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from './event.ts';

/** A request that names its sender by an event that is valid for this request alone (NIP-98). */
export type SignedPost = { readonly url: string; readonly body: string; readonly event: NostrEvent };

export const HTTP_AUTHORISATION = 27_235;

/** The request carries no cookies or referrer, and follows no redirect to another server. */
export const PRIVATE_REQUEST = {
  credentials: 'omit',
  redirect: 'error',
  referrerPolicy: 'no-referrer',
  cache: 'no-store',
} as const satisfies RequestInit;

export const authorisationHeader = (event: NostrEvent): string => `Nostr ${toBase64(utf8(JSON.stringify(event)))}`;

export const postAuthorisation = (url: string, body: string, now: Seconds): UnsignedEvent => ({
  kind: HTTP_AUTHORISATION,
  created_at: now,
  tags: [
    ['u', url],
    ['method', 'POST'],
    ['payload', toHex(sha256(body))],
    ['nonce', toBase64url(randomBytes(32))],
  ],
  content: '',
});

export const postSigned = (load: typeof fetch, { url, body, event }: SignedPost, signal: AbortSignal) =>
  load(url, {
    ...PRIVATE_REQUEST,
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: authorisationHeader(event),
    },
    body,
    signal,
  });

/** Reads a response as text. It stops when there are more bytes than allowed. */
export async function readShortText({ body }: Response, mostBytes: number): Promise<string> {
  const reader = body?.getReader();
  let bytes = new Uint8Array();
  for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
    bytes = concatBytes(bytes, next.value);
    if (bytes.length > mostBytes) {
      void reader?.cancel().catch(() => {});
      throw new Error('The answer is too long.');
    }
  }
  return fromUtf8(bytes);
}
