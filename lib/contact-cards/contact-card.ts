import { isRecord, isWholeNumber, readHexKey } from '../check.ts';
import { fromBase64url, fromUtf8, toBase64url, utf8 } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent, type UnsignedEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { cleanRelayUrl } from '../nostr/relay-url.ts';
import { parseJson } from '../parse-json.ts';
import { isDisplayName } from './display-name.ts';
import { type Handshake, readHandshake } from './handshake.ts';
import { type NodeCard, readNodeCard } from './node-card.ts';

/** One of a person's own machines, as their card lists it. */
export type CardBox = {
  readonly p: string;
  /** The event with which its owner claims it. */
  readonly claim: string;
  /** The machine's own card, as text. */
  readonly card: string;
  readonly carriers?: readonly string[] | undefined;
};

/** The card with which a person lets another one contact them. */
export type ContactCard = {
  readonly p: string;
  /** The key of their rendezvous. */
  readonly rz: string;
  /** A key that was made for this card alone. */
  readonly eph: string;
  readonly name?: string | undefined;
  readonly relays: readonly string[];
  readonly boxes: readonly (CardBox & { readonly node: NodeCard })[];
  readonly attest?: string | undefined;
  readonly bond?: Handshake | undefined;
  readonly issued: Seconds;
  readonly expires: Seconds;
};

export type CardStep = 1 | 2 | 3 | 4 | 5;
export type ContactCardAnswer =
  | { readonly ok: true; readonly card: ContactCard }
  | { readonly ok: false; readonly step: CardStep; readonly reason: string };

/** The sentence for the person when a card fails at that step. */
export const CARD_WORDS: Readonly<Record<CardStep, string>> = {
  1: 'This is not a contact card: it does not decode as one.',
  2: 'This card has a field in the wrong shape and cannot be trusted.',
  3: 'This card has expired, or its dates do not make sense.',
  4: 'This card’s signature does not verify under the key it names.',
  5: 'This card endorses a box whose address card does not verify.',
};

const CARD_KIND = 21_641;
const LONGEST_TEXT = 16_384;
const MOST_RELAYS = 8;
const MOST_BOXES = 4;
const MOST_CARRIERS = 8;
const CARRIER = /^[A-Za-z0-9._-]{1,32}$/;
const LONGEST_ATTEST = 512;
/** Clocks may differ by this much. */
const AHEAD_SECONDS = 300;
export const LONGEST_CARD_SECONDS = 30 * 24 * 60 * 60;

class Refused extends Error {
  constructor(
    readonly step: CardStep,
    readonly reason: string,
  ) {
    super(reason);
  }
}

/** Reads a card, or a link that ends with one. */
export function readContactCard(text: string, now: Seconds): ContactCardAnswer {
  try {
    return { ok: true, card: parse(text, now) };
  } catch (error) {
    if (error instanceof Refused) return { ok: false, step: error.step, reason: error.reason };
    throw error;
  }
}

function parse(text: string, now: Seconds): ContactCard {
  const encoded = text.slice(text.lastIndexOf('#') + 1).replace(/=+$/, '');
  if (encoded === '' || encoded.length > LONGEST_TEXT) throw new Refused(1, 'size');
  const event = decode(encoded);
  if (!isRecord(event) || event.kind !== CARD_KIND || typeof event.content !== 'string')
    throw new Refused(1, 'version');
  const body = parseJson(event.content);
  if (body === null) throw new Refused(1, 'decode');
  if (!isRecord(body) || body.v !== 1) throw new Refused(1, 'version');

  const p = must(readHexKey(event.pubkey), 'p');
  const card = { p, ...readBody(body) };
  const tags = event.tags;
  const [tag] = Array.isArray(tags) && tags.length === 1 ? tags : [];
  if (!Array.isArray(tag) || tag.length !== 2 || tag[0] !== 'expiration') throw new Refused(2, 'tags');

  const { issued, expires } = readTimes(event.created_at, tag[1], now);
  const signed = readEvent({ ...event, pubkey: p });
  if (!signed || !verifyEventUncached(signed)) throw new Refused(4, 'signature');
  const boxes = card.boxes.map((box) => ({ ...box, node: nodeOf(box, now) }));
  return { ...card, boxes, issued, expires };
}

function decode(encoded: string): unknown {
  try {
    return JSON.parse(fromUtf8(fromBase64url(encoded)));
  } catch {
    throw new Refused(1, 'decode');
  }
}

function must<T>(value: T | null | undefined | false, field: string): T {
  if (value === null || value === undefined || value === false) throw new Refused(2, field);
  return value;
}

type Body = Omit<ContactCard, 'p' | 'boxes' | 'issued' | 'expires'> & { readonly boxes: readonly CardBox[] };

function readBody({ rz, eph, name, relays, boxes, attest, bond }: Readonly<Record<string, unknown>>): Body {
  const keys = { rz: must(readHexKey(rz), 'rz'), eph: must(readHexKey(eph), 'eph') };
  if (name !== undefined && !isDisplayName(name)) throw new Refused(2, 'name');
  const areRelays = Array.isArray(relays) && relays.length <= MOST_RELAYS && relays.every((url) => cleanRelayUrl(url));
  if (!areRelays) throw new Refused(2, 'relays');
  if (!Array.isArray(boxes) || boxes.length > MOST_BOXES) throw new Refused(2, 'boxes');
  const read = boxes.map(readBox);
  if (attest !== undefined && !isAttest(attest)) throw new Refused(2, 'attest');
  return { ...keys, name, relays, boxes: read, attest, bond: bond === undefined ? undefined : readBond(bond) };
}

function readBox(value: unknown): CardBox {
  if (!isRecord(value)) throw new Refused(2, 'box');
  const { card, carriers } = value;
  const keys = { p: must(readHexKey(value.p), 'box p'), claim: must(readHexKey(value.claim), 'box claim') };
  if (typeof card !== 'string' || !/^[\w-]+$/.test(card)) throw new Refused(2, 'box card');
  if (carriers === undefined) return { ...keys, card };
  const areNamed =
    Array.isArray(carriers) &&
    carriers.length > 0 &&
    carriers.length <= MOST_CARRIERS &&
    carriers.every((name) => typeof name === 'string' && CARRIER.test(name));
  if (!areNamed) throw new Refused(2, 'box carriers');
  return { ...keys, card, carriers };
}

const isAttest = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= LONGEST_ATTEST && !/[:\p{Z}\p{C}]/u.test(value);

function readBond(value: unknown): Handshake {
  try {
    return readHandshake(value);
  } catch {
    throw new Refused(2, 'bond');
  }
}

function readTimes(issued: unknown, expiration: unknown, now: Seconds): Pick<ContactCard, 'issued' | 'expires'> {
  const expires =
    typeof expiration === 'string' && /^(?:0|[1-9]\d{0,15})$/.test(expiration) ? Number(expiration) : null;
  if (!isWholeNumber(issued) || !isWholeNumber(expires)) throw new Refused(3, 'times');
  if (expires <= now) throw new Refused(3, 'expired');
  if (expires <= issued || expires > issued + LONGEST_CARD_SECONDS) throw new Refused(3, 'expiry window');
  if (issued > now + AHEAD_SECONDS) throw new Refused(3, 'issued in the future');
  return { issued, expires };
}

function nodeOf({ card }: CardBox, now: Seconds): NodeCard {
  let bytes: Uint8Array;
  try {
    bytes = fromBase64url(card);
  } catch {
    throw new Refused(5, 'link: decode');
  }
  const read = readNodeCard(bytes, now);
  if (!read.ok) throw new Refused(5, `link: ${read.reason}`);
  return read.card;
}

export type OwnCard = {
  readonly p: string;
  readonly rz: string;
  readonly ephemeralSecret: Uint8Array;
  readonly name: string | null;
  readonly relays: readonly string[];
  readonly lifeSeconds: Seconds;
  readonly now: Seconds;
};

/** Returns the text after the "#" of a card's link. Throws the sentence to show. */
export async function signContactCard(
  { p, rz, ephemeralSecret, name, relays, lifeSeconds, now }: OwnCard,
  sign: (event: UnsignedEvent) => Promise<NostrEvent>,
): Promise<string> {
  const body = { v: 1, rz, ...(name !== null && { name }), relays, boxes: [], eph: publicKeyOf(ephemeralSecret) };
  const template = {
    kind: CARD_KIND,
    pubkey: p,
    created_at: now,
    tags: [['expiration', String(now + lifeSeconds)]],
    content: JSON.stringify(body),
  };
  // not by `signAsAccount`, since the person reads which field the signer has changed. The signature is checked with the whole card
  const signed = await sign(template);
  for (const field of ['kind', 'pubkey', 'created_at', 'tags', 'content'] as const) {
    if (JSON.stringify(signed[field]) === JSON.stringify(template[field])) continue;
    throw new Error(`signer changed the event's ${field}`);
  }
  const text = toBase64url(utf8(JSON.stringify({ ...template, id: signed.id, sig: signed.sig })));
  const read = readContactCard(text, now);
  if (!read.ok) throw new Error(`built a card that does not read: step ${read.step} ${read.reason}`);
  return text;
}
