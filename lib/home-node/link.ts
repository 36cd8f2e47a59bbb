import { concatBytes, fromBase64url, fromHex, fromUtf8, toBase64url, toHex, utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { eventId, type NostrEvent, readEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { type NodeRoomDescriptor, verifyNodeRoomDescriptor, writeDescriptor } from './descriptor.ts';
import { AHEAD_SECONDS, INVALID_EVIDENCE, readCanonical } from './node-event.ts';

/**
 * The link to a room on a home node has the room's descriptor after its "#", and no secret: a person with the link may ask for
 * admission. Written as JSON it is long. Packed into bytes, it has a quarter of the length.
 */

export type NodeLinkState =
  | { readonly state: 'open'; readonly node: NodeRoomDescriptor }
  /** By this device's clock, the link comes from the future. */
  | { readonly state: 'early'; readonly createdAt: Seconds }
  | { readonly state: 'ended'; readonly endsAt: Seconds };

/** A link with this beginning leads to no room: it pairs a node with its owner. */
export const PAIRING_FRAGMENT = '#quendle-node=';

const LONGEST_FRAGMENT = 8192;
const LONG_VERSION = 6;
const SHORT_VERSION = 7;
const FLAG = { existing: 1, ends: 2, turnPorts: 4, destruct: 8, policy: 16 } as const;
const ALL_FLAGS = 31;

export const nodeRoomLink = (base: string, event: NostrEvent, now: Seconds): string =>
  linkTo(base, toBase64url(utf8(JSON.stringify({ v: LONG_VERSION, node: event }))), now);

/** Returns a long link for a descriptor whose fields are in another order, because unpacking would return a different event. */
export function shortNodeRoomLink(base: string, event: NostrEvent, now: Seconds): string {
  const bytes = pack(event);
  return bytes && unpack(bytes)?.id === event.id
    ? linkTo(base, toBase64url(bytes), now)
    : nodeRoomLink(base, event, now);
}

export function nodeRoomFromLink(link: string, now: Seconds): NodeRoomDescriptor | null {
  const event = eventIn(link);
  return event && verifyNodeRoomDescriptor(event, now);
}

/** Reads a link at any time, also after its room has ended. */
export function anyNodeRoomFromLink(link: string): NodeRoomDescriptor | null {
  const event = eventIn(link);
  return event && verifyNodeRoomDescriptor(event, event.created_at);
}

/** Null for a text that is not a link to such a room. */
export function nodeLinkState(link: string, now: Seconds): NodeLinkState | null {
  const node = nodeRoomFromLink(link, now);
  if (node) return { state: 'open', node };
  const { event, endsAt } = anyNodeRoomFromLink(link) ?? {};
  if (event && event.created_at > now + AHEAD_SECONDS) return { state: 'early', createdAt: event.created_at };
  return endsAt !== undefined && endsAt <= now ? { state: 'ended', endsAt } : null;
}

function linkTo(base: string, fragment: string, now: Seconds): string {
  const link = `${base}#${fragment}`;
  const url = URL.parse(base);
  if (url?.protocol !== 'https:' || url.hash !== '' || !nodeRoomFromLink(link, now)) throw new Error(INVALID_EVIDENCE);
  return link;
}

function eventIn(link: string): NostrEvent | null {
  const fragment = URL.parse(link)?.hash.slice(1) ?? '';
  if (!fragment || fragment.length > LONGEST_FRAGMENT) return null;
  try {
    const bytes = fromBase64url(fragment);
    if (bytes[0] === SHORT_VERSION) return unpack(bytes);
    const fields = readCanonical(fromUtf8(bytes), ['v', 'node']);
    return fields?.v === LONG_VERSION ? readEvent(fields.node) : null;
  } catch {
    return null;
  }
}

/** Null for an event without a packed form. */
function pack(event: NostrEvent): Uint8Array | null {
  const node = verifyNodeRoomDescriptor(event, event.created_at);
  if (!node) return null;
  const { room, serviceKey, origin, existing, endsAt, turnPorts } = node;
  const content = parseJson(event.content) as { readonly policy?: unknown; readonly turnPorts?: unknown };
  const host = utf8(new URL(origin).host);
  const policy = content.policy === undefined ? null : utf8(JSON.stringify(content.policy));
  const flags =
    (existing ? FLAG.existing : 0) |
    (endsAt === undefined ? 0 : FLAG.ends) |
    (content.turnPorts ? FLAG.turnPorts : 0) |
    (existing?.destruct ? FLAG.destruct : 0) |
    (policy ? FLAG.policy : 0);
  return concatBytes(
    Uint8Array.of(SHORT_VERSION, flags),
    ...[event.pubkey, event.sig].map(fromHex),
    bigEndian(event.created_at, 4),
    ...[room, serviceKey].map(fromHex),
    bigEndian(host.length, 1),
    host,
    ...(endsAt === undefined ? [] : [bigEndian(endsAt, 4)]),
    ...(content.turnPorts ? [bigEndian(turnPorts.udpTcp, 2), bigEndian(turnPorts.tls, 2)] : []),
    ...(policy ? [bigEndian(policy.length, 2), policy] : []),
  );
}

/** Throws when the bytes end too early. The caller checks the signature. */
function unpack(bytes: Uint8Array): NostrEvent | null {
  let at = 0;
  const take = (length: number) => {
    at += length;
    if (at > bytes.length) throw new Error('This link is cut off.');
    return bytes.subarray(at - length, at);
  };
  const number = (length: number) => take(length).reduce((value, byte) => value * 256 + byte, 0);
  const hex = (length: number) => toHex(take(length));

  const [version, flags] = [number(1), number(1)];
  const has = (flag: number) => (flags & flag) !== 0;
  if (version !== SHORT_VERSION || flags > ALL_FLAGS) return null;
  if (!has(FLAG.existing) && (has(FLAG.destruct) || has(FLAG.policy))) return null;
  const [pubkey, sig, createdAt, room, serviceKey] = [hex(32), hex(64), number(4), hex(32), hex(32)];
  const origin = `https://${fromUtf8(take(number(1)))}`;
  const endsAt = has(FLAG.ends) ? number(4) : undefined;
  const turnPorts = has(FLAG.turnPorts) ? { udpTcp: number(2), tls: number(2) } : undefined;
  const policy = has(FLAG.policy) ? (JSON.parse(fromUtf8(take(number(2)))) as unknown) : undefined;
  if (at < bytes.length) return null;

  const existing = has(FLAG.existing) ? { destruct: has(FLAG.destruct), policy } : undefined;
  const terms = { room, origin, serviceKey, endsAt, ...(turnPorts && { turnPorts }), ...(existing && { existing }) };
  const event = { pubkey, ...writeDescriptor(terms, createdAt) };
  return { id: eventId(event), ...event, sig };
}

const bigEndian = (value: number, length: number): Uint8Array =>
  Uint8Array.from({ length }, (_, index) => Math.floor(value / 256 ** (length - 1 - index)) % 256);
