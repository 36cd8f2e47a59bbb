import { isHexKey, isRecord } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent, tagValue, type UnsignedEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { KINDS, ROOM_EVENT_KINDS } from '../room/kinds.ts';

/**
 * Tells a home server who may read and write under one identifier. The owner signs the end of a grant together with it, so that
 * it can be revoked without the signer.
 */
export type GrantPair = { readonly active: NostrEvent; readonly revoked: NostrEvent };

export type Grantee = { readonly persona: string; readonly device: string };

export type GrantTerms = Grantee & {
  /** The event address of the home server. */
  readonly server: string;
  /** The `d` tag of the events. */
  readonly scope: string;
  /** 32 hex digits, which stay the same when the grant is renewed. */
  readonly grant: string;
  readonly expires: Seconds;
};

export const GRANT_KIND = 24242;
export const READ_KINDS: readonly number[] = [KINDS.CHAT, KINDS.ROOM_REKEY, ROOM_EVENT_KINDS.ROSTER];
export const WRITE_KINDS: readonly number[] = [KINDS.CHAT, ROOM_EVENT_KINDS.ROSTER];

const NAMES = ['t', 'server', 'd', 'p', 'device', 'grant', 'expiration', 'status'];
const GRANT_ID = /^[0-9a-f]{32}$/;
const SECONDS = /^[1-9]\d{0,15}$/;

type GrantStatus = 'active' | 'revoked';

const MISMATCH = 'Room grant does not match its saved consent.';

export function grantTemplate(terms: GrantTerms, status: GrantStatus, now: Seconds): UnsignedEvent {
  const { server, scope, persona, device, grant, expires } = terms;
  const tags = [
    ['t', 'event-grant'],
    ['server', server],
    ['d', scope],
    ['p', persona],
    ['device', device],
    ['grant', grant],
    ...READ_KINDS.map((kind) => ['read', String(kind)]),
    ...WRITE_KINDS.map((kind) => ['write', String(kind)]),
    ['expiration', String(expires)],
    ['status', status],
  ];
  return { kind: GRANT_KIND, created_at: now, tags, content: '' };
}

/** Throws the sentence that says what is wrong with the pair. */
export function readGrantPair(value: unknown, account: string): GrantPair & { readonly terms: GrantTerms } {
  const { active: first, revoked: second } = isRecord(value) ? value : {};
  const [active, revoked] = [readSigned(first, account), readSigned(second, account)];
  const [begin, end] = [readTerms(active), readTerms(revoked)];
  if (begin.status !== 'active' || end.status !== 'revoked') throw new Error(MISMATCH);
  const isLater = revoked.created_at > active.created_at && end.terms.expires >= begin.terms.expires;
  if (!isLater || JSON.stringify({ ...end.terms, expires: begin.terms.expires }) !== JSON.stringify(begin.terms)) {
    throw new Error('Grant withdrawal does not match activation.');
  }
  return { active, revoked, terms: begin.terms };
}

/** One half of a pair, as the home server gets it. Throws the sentence that says what is wrong with it. */
export function readGrant(
  value: unknown,
  account: string,
): { readonly terms: GrantTerms; readonly status: GrantStatus } {
  return readTerms(readSigned(value, account));
}

function readSigned(value: unknown, account: string): NostrEvent {
  const event = readEvent(value);
  const isOwn = event?.kind === GRANT_KIND && event.pubkey === account && event.content === '';
  if (!isOwn || !verifyEventUncached(event)) throw new Error('Invalid signed room grant.');
  return event;
}

function readTerms(event: NostrEvent): { readonly terms: GrantTerms; readonly status: GrantStatus } {
  const kindsOf = (name: string) => event.tags.filter((tag) => tag[0] === name).map(([, kind]) => kind);
  const others = event.tags.map(([name]) => name).filter((name) => name !== 'read' && name !== 'write');
  const isKnown = others.length === NAMES.length && NAMES.every((name) => others.includes(name));
  const areKinds = String(kindsOf('read')) === String(READ_KINDS) && String(kindsOf('write')) === String(WRITE_KINDS);
  if (!isKnown || !areKinds || event.tags.some(({ length }) => length !== 2)) {
    throw new Error('Invalid room grant kinds.');
  }
  const [type, server = '', scope, persona, device, grant = '', expiration = '', status] = NAMES.map((name) =>
    tagValue(event, name),
  );
  const areKeys = isHexKey(scope) && isHexKey(persona) && isHexKey(device);
  const isStatus = status === 'active' || status === 'revoked';
  if (type !== 'event-grant' || !areKeys || !isStatus || !GRANT_ID.test(grant) || !SECONDS.test(expiration)) {
    throw new Error(MISMATCH);
  }
  return { terms: { server, scope, persona, device, grant, expires: Number(expiration) }, status };
}
