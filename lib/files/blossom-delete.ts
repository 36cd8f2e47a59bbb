/*
 * Builds, checks and uses the signed permission to delete one blob from one file server. The
 * unsigned event is made first and signed elsewhere; the deletion then checks the signed event
 * again before anything is sent. The server's yes is not taken as proof: a second request looks
 * whether the blob is still there, and that look decides the outcome.
 */
import { isHexKey } from '../check.ts';
import { isSameTags, type NostrEvent, readEvent, tagValue, type UnsignedEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { blobHash, blossomOrigin, canonicalBlobUrl, serverHost } from './blossom-address.ts';
import {
  BLOSSOM_AUTH_KIND,
  blossomAuthorizationHeader,
  discard,
  serverReason,
  serverRequest,
} from './blossom-request.ts';

/**
 * A deletion carries a detail only when it could not be confirmed. Kept means that the server
 * accepted the request and still serves the blob.
 */
export type DeleteOutcome =
  | { readonly status: 'deleted'; readonly detail?: string }
  | { readonly status: 'kept' | 'failed'; readonly detail: string };

export type DeleteTerms = {
  readonly hash: string;
  readonly server: string;
  /** Unix seconds. */
  readonly now: number;
  readonly lifetime?: number;
  /** The blob's canonical address on the server, when it is not at the server's root. */
  readonly target?: string;
};

const DEFAULT_LIFETIME_SECONDS = 60;

export function deleteAuthorisation(terms: DeleteTerms): UnsignedEvent {
  const { now, lifetime = DEFAULT_LIFETIME_SECONDS } = terms;
  const hash = blobHash(terms.hash);
  if (!Number.isSafeInteger(lifetime) || lifetime <= 0) {
    throw new Error('The authorisation lifetime must be a positive number of seconds.');
  }
  const origin = blossomOrigin(terms.server);
  const target = terms.target ?? `${origin}/${hash}`;
  // The target must already be in canonical form: https, this origin, the lower-case hash as last
  // segment, no extension. An address ending in the hash and .png is refused, not shortened.
  if (canonicalBlobUrl(target, hash, [origin]) !== target) {
    throw new Error('The delete target must be a canonical hash URL on this server.');
  }
  // The event is dated one second back, and the lifetime counts from there. With now at 1000 and
  // the default of 60, it is created at 999 and expires at 1059. At now 0 it stays at 0.
  const created_at = Math.max(0, now - 1);
  const expiration = created_at + lifetime;
  // This also catches a clock that is not a number, since the sums above would carry it along.
  if (!Number.isSafeInteger(now) || now < 0 || !Number.isSafeInteger(expiration)) {
    throw new Error('The authorisation needs a valid clock and expiry.');
  }
  return {
    kind: BLOSSOM_AUTH_KIND,
    created_at,
    tags: deleteTags(hash, target, String(expiration)),
    content: `Delete blob ${hash}`,
  };
}

/**
 * Building and checking share this list, so a change here also makes events signed with the old
 * tags fail the check. The server tag has only the host name; the last tag binds the permission to
 * the full address.
 */
const deleteTags = (hash: string, target: string, expiration: string) => [
  ['t', 'delete'],
  ['expiration', expiration],
  ['server', serverHost(target)],
  ['x', hash],
  ['quendle-delete-target-v1', target],
];

/** Whether this is exactly the authorisation to delete this blob there. Whether it still holds is another question. */
export function checkDeleteAuthorisation(value: unknown, hash: string, target: string): boolean {
  const event = readEvent(value);
  // Counting the keys refuses a value that carries more fields than the event that was read from
  // it.
  if (!event || Object.keys(value as object).length !== Object.keys(event).length) return false;
  if (!isHexKey(hash) || !URL.canParse(target)) return false;
  if (canonicalBlobUrl(target, hash, [new URL(target).origin]) !== target) return false;
  // The expiry is taken from the event itself and put into the expected tags. Its form is tested
  // separately below, where leading zeros, signs and fractions fail. The signature comes last,
  // after the cheaper tests.
  const expiration = tagValue(event, 'expiration') ?? '';
  return (
    event.kind === BLOSSOM_AUTH_KIND &&
    event.content === `Delete blob ${hash}` &&
    isSameTags(event.tags, deleteTags(hash, target, expiration)) &&
    /^(?:0|[1-9]\d*)$/.test(expiration) &&
    Number.isSafeInteger(Number(expiration)) &&
    event.created_at >= 0 &&
    Number(expiration) > event.created_at &&
    verifyEventUncached(event)
  );
}

export type DeleteOptions = {
  readonly fetch: typeof globalThis.fetch;
  readonly signal?: AbortSignal;
  /** Leave to look at the file where strangers may not, for a device that still has its key. */
  readonly authoriseLook?: (() => NostrEvent) | undefined;
};

/** Deletes a blob, then asks whether it is gone: some servers say yes and go on serving it. Never throws. */
export async function deleteBlob(
  target: string,
  authorisation: NostrEvent,
  { fetch, signal, authoriseLook }: DeleteOptions,
): Promise<DeleteOutcome> {
  const failed = (detail: string): DeleteOutcome => ({ status: 'failed', detail });
  // The hash comes from the event's own tag, and the check requires the target to end in it. A
  // permission for another blob or address stops here, before any request.
  if (!checkDeleteAuthorisation(authorisation, tagValue(authorisation, 'x') ?? '', target)) {
    return failed('File deletion authorisation could not be verified.');
  }
  const host = serverHost(target);
  // A network failure or an abort becomes null, so each caller must test for it. Fields of init
  // replace those of the shared request.
  const ask = (init: RequestInit) => fetch(target, { ...serverRequest(signal), ...init }).catch(() => null);

  const answer = await ask({
    method: 'DELETE',
    headers: { Authorization: blossomAuthorizationHeader(authorisation) },
  });
  if (!answer) return failed(`Could not reach ${host}.`);
  discard(answer);
  if (answer.status === 409) return failed(`${host} holds the file again.`);
  // A 404 passes as well: the blob is already absent there, and the look below still checks it.
  if (![200, 204, 404].includes(answer.status)) {
    const reason = serverReason(answer);
    return failed(`${host} answered ${answer.status}${reason && `: ${reason}`}.`);
  }

  // The first look carries no authorisation.
  const seen = await ask({ method: 'HEAD' });
  // a group's computers answer only devices of the room, and whoever deletes may have left it
  const isClosed = seen?.status === 401;
  // The second look is authorised only when the first got 401, so no event is requested for
  // servers that answer everyone.
  const check =
    isClosed && authoriseLook
      ? await ask({ method: 'HEAD', headers: { Authorization: blossomAuthorizationHeader(authoriseLook()) } })
      : seen;
  if (!check) return failed(`Could not confirm file deletion on ${host}.`);
  if (check.status === 404 || check.status === 410) return { status: 'deleted' };
  // Being refused after a 401 still counts as deleted, because the server accepted the deletion,
  // but the detail says that it is unconfirmed. A 403 on the first look does not come here and
  // ends as failed.
  if (isClosed && (check.status === 401 || check.status === 403)) {
    const detail = `deleted on ${host}, not confirmed (this device can no longer read there)`;
    return { status: 'deleted', detail };
  }
  if (check.ok) return { status: 'kept', detail: `${host} still serves the file.` };
  return failed(`${host} answered ${check.status} when asked whether the file is gone.`);
}
