/*
 * Translates between the engine's settings and the JSON text that is kept in a sealed record.
 * Writing turns bytes into base64 and big integers into decimal text. Reading trusts no field: it
 * checks types, lengths, ranges, cards and relays, and throws rather than return part of a record.
 * The plain bytes are wiped after each read and write, while the secrets in a returned config are
 * left to the caller.
 */
import { isHexKey, isRecord } from '../check.ts';
import { fromBinary, fromUtf8, toBase64, utf8, wipe } from '../crypto/bytes.ts';
import type { Lock } from '../flow/lock.ts';
import { parseJson } from '../parse-json.ts';
import { createSealedRecordStore, type SealedRecord, type SealedRecordStore } from '../storage/sealed-record-store.ts';
import { tovrelCardEndpoint } from './card.ts';
import type { EngineConfig, EngineRoute } from './engine.ts';
import { isRouteId } from './ports.ts';
import { checkTovrelRelays } from './relays.ts';

/**
 * Also the default name of the lock that lets one window have the link.
 */
export const LINK_DATABASE = 'quendle-browser-link-v1';
/**
 * Checked when a route is added and again when the record is read.
 */
export const MOST_ROUTES = 16;

/**
 * Sixteen cards of 4096 bytes take 16 × 5464 = 87,424 base64 characters, so a full record fits.
 */
const MOST_BYTES = 262_144;
const SECRET_BYTES = 32;
/**
 * No leading zeros, so each number has one text. Twenty digits are as many as 2^64 − 1 has; larger
 * numbers of that length are refused by the bound below.
 */
const DECIMAL = /^(?:0|[1-9]\d{0,19})$/;
const MOST_SERIAL = 2n ** 64n - 1n;

/** The record in which this browser keeps how to reach home servers. */
export const linkRecordStore = (lock: Lock): SealedRecordStore =>
  createSealedRecordStore({
    name: LINK_DATABASE,
    purpose: 'quendle.browser-link.v1',
    mostBytes: MOST_BYTES,
    lock,
  });

/** The caller wipes its secrets. */
export async function readLinkRecord(record: SealedRecord): Promise<EngineConfig | null> {
  const plain = await record.read().catch((cause: unknown) => {
    throw new Error('Yarnel connection storage is invalid.', { cause });
  });
  // Nothing saved is a normal state, unlike a record that cannot be read.
  if (!plain) return null;
  try {
    return readConfig(parseJson(fromUtf8(plain)));
  } finally {
    wipe(plain);
  }
}

export async function writeLinkRecord(record: SealedRecord, config: EngineConfig): Promise<void> {
  const { account, transportSeed, relayUrls, routes } = config;
  const kept = { account, seed: toBase64(transportSeed), relays: relayUrls, routes: routes.map(keptRoute) };
  const plain = utf8(JSON.stringify(kept));
  try {
    await record.write(plain);
  } finally {
    wipe(plain);
  }
}

/**
 * Takes null, so callers can use it in a `finally` without checking. Cards and ids stay usable.
 */
export function wipeConfig(config: EngineConfig | null): void {
  wipe(config?.transportSeed);
  for (const { pairedRouteSecret } of config?.routes ?? []) wipe(pairedRouteSecret);
}

/**
 * `readRoute` expects these same field names. The big integers become text because
 * `JSON.stringify` throws on them.
 */
const keptRoute = ({ routeId, card, pairedRouteSecret, cardSerial, cardVerifiedAt }: EngineRoute) => ({
  routeId,
  card: toBase64(card),
  secret: toBase64(pairedRouteSecret),
  serial: String(cardSerial),
  verified: String(cardVerifiedAt),
});

function readConfig(value: unknown): EngineConfig {
  const { account, seed, relays, routes } = isRecord(value) ? value : {};
  const transportSeed = readSecret(seed);
  const isSound = isHexKey(account) && transportSeed && Array.isArray(relays) && Array.isArray(routes);
  if (!isSound || routes.length > MOST_ROUTES) throw new Error('Invalid Yarnel connection storage.');
  const known = routes.map(readRoute);
  // Two routes with one id give a set of size 1 for a length of 2. Routes are looked up by id, so
  // the second could not be reached.
  if (new Set(known.map(({ routeId }) => routeId)).size < known.length) throw invalidRoute();
  return { account, transportSeed, relayUrls: checkTovrelRelays(relays.map(String)), routes: known };
}

function readRoute(value: unknown): EngineRoute {
  const { routeId, card: text, secret, serial, verified } = isRecord(value) ? value : {};
  const [card, pairedRouteSecret] = [readBytes(text), readSecret(secret)];
  const [cardSerial, cardVerifiedAt] = [readNumber(serial), readNumber(verified)];
  // The numbers are compared with null because `0n` is valid but falsy.
  if (!isRouteId(routeId) || !card || !pairedRouteSecret || cardSerial === null || cardVerifiedAt === null) {
    throw invalidRoute();
  }
  tovrelCardEndpoint(card); // throws for an invalid card
  return { routeId, card, pairedRouteSecret, cardSerial, cardVerifiedAt };
}

const invalidRoute = () => new Error('Invalid Yarnel route storage.');

function readSecret(value: unknown): Uint8Array | null {
  const bytes = readBytes(value);
  return bytes?.length === SECRET_BYTES ? bytes : null;
}

function readBytes(value: unknown): Uint8Array | null {
  try {
    // `atob` throws on text that is not base64, which becomes null here.
    return typeof value === 'string' ? fromBinary(atob(value)) : null;
  } catch {
    return null;
  }
}

/**
 * "0" and "18446744073709551615" are read; "007" and "18446744073709551616" give null.
 */
function readNumber(value: unknown): bigint | null {
  if (typeof value !== 'string' || !DECIMAL.test(value)) return null;
  const number = BigInt(value);
  return number <= MOST_SERIAL ? number : null;
}
