import { hasOnly, isRecord } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';

/** Strangers who run a TURN relay for everybody announce it on Nostr relays. Their texts are checked strictly here. */

export const RELAY_ADVERT_KIND = 31_478;
export const RELAY_ADVERT_NAME = 'wirrel-turn';
/** No advert is valid for longer. */
export const ADVERT_SECONDS = 7200;

export type PublicRelayAdvert = {
  /** The operator's key, which identifies the relay everywhere. */
  readonly publicKey: string;
  readonly id: string;
  readonly createdAt: Seconds;
  readonly expiresAt: Seconds;
  readonly region?: string;
  /** A page on which the operator says what they do with the data that they see. */
  readonly privacy?: string;
  /** Null when the operator has withdrawn it. */
  readonly offer: RelayOffer | null;
};

export type RelayOffer = {
  readonly host: string;
  /** The address that hands out logins. */
  readonly credentials: string;
  readonly urls: readonly string[];
  readonly note?: string;
};

const AHEAD_SECONDS = 600;
const LONGEST_EVENT = 4096;
const [MOST_TAGS, MOST_TAG_ITEMS, LONGEST_TEXT, LONGEST_NOTE, MOST_URLS] = [8, 3, 256, 140, 4];
const LOGIN_PATH = '/v1/public/credentials';

const HOST = /^(?!xn--)[a-z\d-]{1,63}(?:\.(?!xn--)[a-z\d-]{1,63})+$/;
/** These names have a different meaning in every network. */
const PRIVATE_ENDING = /\.(?:\d+|arpa|lan|home|localdomain|onion|alt|example|local|localhost|internal|invalid|test)$/;
const PRIVACY_PATH = /^\/(?:[\w.~-]+\/)*[\w.~-]*$/;
const TURN_URL = /^(turns?):([A-Za-z\d.-]+)(?::(?:3478|5349|443))?(?:\?transport=(udp|tcp))?$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
const CONTROL = /[\u0000-\u001f\u007f]/;

const bytesOf = (text: string) => utf8(text).length;

/** Null for an advert that its operator cannot have meant. */
export function checkPublicRelayAdvert(
  value: unknown,
  now: Seconds,
  verify: EventCheck = verifyEventUncached,
): PublicRelayAdvert | null {
  const event = readEvent(value);
  if (!event || event.kind !== RELAY_ADVERT_KIND || !isWithinBounds(event) || !verify(event)) return null;

  const [name, version, access] = ['d', 'v', 'auth'].map((tag) => onlyValue(event, tag));
  const [region, privacy, status] = ['g', 'privacy', 'status'].map((tag) => onlyValue(event, tag));
  if (name !== RELAY_ADVERT_NAME || version !== '1' || access !== 'public') return null;
  if (region !== undefined && !/^[A-Z]{2}$/.test(region ?? '')) return null;
  if (privacy !== undefined && !isPrivacyPageUrl(privacy ?? '')) return null;

  const expiresAt = Number(/^\d{1,16}$/.exec(onlyValue(event, 'expiration') ?? '')?.[0]);
  const { pubkey: publicKey, id, created_at: createdAt } = event;
  const isTimely = createdAt <= now + AHEAD_SECONDS && expiresAt > now && expiresAt <= createdAt + ADVERT_SECONDS;
  const offer = status === 'open' ? readOffer(event.content) : null;
  const isWithdrawn = status === 'withdrawn' && isEmptyObject(event.content);
  if (!isTimely || !(offer || isWithdrawn)) return null;
  return { publicKey, id, createdAt, expiresAt, offer, ...(region && { region }), ...(privacy && { privacy }) };
}

const isWithinBounds = (event: NostrEvent): boolean =>
  bytesOf(JSON.stringify(event)) <= LONGEST_EVENT &&
  event.tags.length <= MOST_TAGS &&
  event.tags.every(
    (tag) => tag.length > 0 && tag.length <= MOST_TAG_ITEMS && tag.every((item) => bytesOf(item) <= LONGEST_TEXT),
  );

/** Undefined without such a tag. Null when there are several, or it has more values. */
function onlyValue({ tags }: NostrEvent, name: string): string | null | undefined {
  const [tag, ...others] = tags.filter(([each]) => each === name);
  if (!tag) return undefined;
  return others.length === 0 && tag.length === 2 ? (tag[1] ?? null) : null;
}

function isEmptyObject(text: string): boolean {
  const content = parseJson(text);
  return isRecord(content) && hasOnly(content, []);
}

function readOffer(text: string): RelayOffer | null {
  const content = parseJson(text);
  if (!isRecord(content) || !hasOnly(content, ['credentials', 'urls', 'note'])) return null;
  // readers differ in which of two fields with one name they use
  const members = text.match(/"(?:[^"\\]|\\.)*"\s*:/g) ?? [];
  const { credentials, urls, note } = content;
  const host = typeof credentials === 'string' ? loginHost(credentials) : null;
  if (members.length !== Object.keys(content).length || !host) return null;
  if (!Array.isArray(urls) || urls.length < 1 || urls.length > MOST_URLS) return null;
  if (!urls.every((url) => turnUrlHost(url) === host)) return null;
  const isNote = typeof note === 'string' && bytesOf(note) <= LONGEST_NOTE && !CONTROL.test(note);
  if (!isNote && note !== undefined && note !== null) return null;
  return { host, credentials: credentials as string, urls: [...urls], ...(isNote && { note }) };
}

export const isPublicHost = (host: string): boolean => HOST.test(host) && !PRIVATE_ENDING.test(host);

/** The host of a login page, whose address must be written exactly as the engine writes it. */
function loginHost(url: string): string | null {
  const host = URL.canParse(url) ? new URL(url).host : '';
  return url === `https://${host}${LOGIN_PATH}` && bytesOf(url) <= LONGEST_TEXT && isPublicHost(host) ? host : null;
}

function turnUrlHost(url: unknown): string | null {
  const [, scheme, host, transport] = (typeof url === 'string' && TURN_URL.exec(url)) || [];
  return scheme === 'turns' && transport === 'udp' ? null : (host?.toLowerCase() ?? null);
}

function isPrivacyPageUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { host, pathname } = new URL(url);
  if (url !== `https://${host}${pathname}` || /(?:^|\.)-|-(?:\.|$)/.test(host)) return false;
  return isPublicHost(host) && PRIVACY_PATH.test(pathname);
}
