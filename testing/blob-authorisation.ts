/*
 * Decides whether a header permits one action. The header is parsed into a well-formed event,
 * whose kind, times and tags are compared with the action; the signature, the costliest check,
 * comes last. A refusal at any step gives null, so the result does not tell which check failed.
 */
import { type Event, validateEvent } from 'nostr-tools/core';
import { verifyEvent } from 'nostr-tools/pure';

export type BlobAction = {
  readonly verb: 'get' | 'upload' | 'delete';
  readonly hash: string;
  readonly host: string;
  /** Unix seconds. */
  readonly now: number;
};

const AUTHORISATION = 24242;

/** The key that signed a live authorisation for just this action on this server, or null. */
export function readAuthorisation(header = '', { verb, hash, host, now }: BlobAction): string | null {
  const event = parse(header);
  if (!event || event.kind !== AUTHORISATION) return null;
  const values = (wanted: string) => event.tags.flatMap(([name, value]) => (name === wanted && value ? [value] : []));
  // A missing or unreadable expiration becomes NaN, and comparing with NaN gives false. The
  // negated form therefore refuses it, where `<= now` would let it through.
  if (event.created_at > now || !(Number(values('expiration')[0]) > now)) return null;
  if (values('t')[0] !== verb || !values('x').includes(hash)) return null;
  const servers = values('server');
  // Without a server tag the event holds for whichever host is asked.
  if (servers.length > 0 && !servers.includes(host)) return null;
  return verifyEvent(event) ? event.pubkey : null;
}

function parse(header: string): Event | null {
  if (!header.startsWith('Nostr ')) return null;
  try {
    const event = JSON.parse(Buffer.from(header.slice('Nostr '.length), 'base64').toString());
    return validateEvent(event) ? (event as Event) : null;
  } catch {
    return null;
  }
}
