/*
 * Defines what a persona's record holds and checks it before it is used or stored. `readPersona`
 * looks at the shape first, field by field, then at the rules between fields, and last at whether
 * the record fits its marker. For an enrolled persona that includes deriving the writer's key and
 * verifying the witness's card, the costly part, whose result is remembered in `proven`. Other
 * checks of names and sizes are exported, so that sealing an object obeys the same limits as
 * reading one.
 */
import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { fromHex, toHex, wipe } from '../../crypto/bytes.ts';
import { ed25519PublicKeyOf } from '../../crypto/ed25519.ts';
import { verifyWitnessCard } from '../../device-link/card.ts';
import { isRouteId } from '../../device-link/ports.ts';
import { checkTovrelRelays } from '../../device-link/relays.ts';
import { isSameText, type PersonaMarker } from './persona-marker.ts';
import type { WitnessRoute } from './types.ts';

/** All that one person has for private groups in this browser, as it lies sealed. Nothing in here is ever changed in place. */
export type SealedPersona = {
  readonly version: 1;
  readonly persona: string;
  readonly installation: string;
  /** The seed of the Ed25519 key by which the witness knows who writes. */
  readonly writerSeed: string;
  readonly witnessRoute: WitnessRoute | null;
  /**
   * Null until the persona is enrolled. From then on the marker has to repeat its subject, writer
   * and digest.
   */
  readonly enrolment: Enrolment | null;
  /** What the engine knows of the witness. Null before the enrolment. */
  readonly coordinator: string | null;
  /** What the witness has confirmed. */
  readonly active: SealedObjectSet;
  /** What was sent to the witness since. */
  readonly staged: SealedObjectSet | null;
  /** The keys to all objects were destroyed. */
  readonly cleared: boolean;
};

export type Enrolment = {
  readonly subject: string;
  readonly witness: string;
  readonly writer: string;
  readonly digest: string;
};

export type SealedObjectSet = {
  readonly vault: readonly SealedObject[];
  readonly sessions: readonly SealedSession[];
};

export type SealedObject = { readonly id: string; readonly sealed: Uint8Array };
/**
 * The id alone must be unique in a set, so a session is there in one generation at a time.
 */
export type SealedSession = SealedObject & { readonly generation: string };

/** Up to sixty groups have one each, and a person's list, keys and journals take some more. */
const MOST_VAULT_OBJECTS = 128;
const MOST_SESSIONS = 1024;
export const LONGEST_SEALED_BYTES = 8 * 1024 * 1024;
const SHORTEST_SEALED_BYTES = 29;
const LONGEST_ID_BYTES = 256;
const LONGEST_CARD_BYTES = 65_536;
export const LAST_GENERATION = 2n ** 63n - 1n;
/**
 * Has 20 digits, the most that `isDecimal` lets through.
 */
const LAST_SERIAL = 2n ** 64n - 1n;

const PERSONA_FIELDS = [
  'version',
  'persona',
  'installation',
  'writerSeed',
  'witnessRoute',
  'enrolment',
  'coordinator',
  'active',
  'staged',
  'cleared',
];
const ROUTE_FIELDS = ['routeId', 'pairedRouteSecret', 'card', 'cardSerial', 'cardVerifiedAt', 'relayUrls'];
const ENROLMENT_FIELDS = ['subject', 'witness', 'writer', 'digest'];

/**
 * Shared by the records that start empty, so it must not be changed in place.
 */
export const NO_OBJECTS: SealedObjectSet = { vault: [], sessions: [] };

/** Null for a record that breaks any rule, or does not belong to the persona and its marker. */
export function readPersona(value: unknown, persona: string, marker: PersonaMarker): SealedPersona | null {
  // Exact fields, so a record with one unknown field is refused as a whole.
  if (!isRecord(value) || !hasExactly(value, PERSONA_FIELDS)) return null;
  const { coordinator, active, staged, cleared, witnessRoute, enrolment } = value;
  const isWhole =
    value.version === 1 &&
    value.persona === persona &&
    isHexKey(value.installation) &&
    isHexKey(value.writerSeed) &&
    (witnessRoute === null || isWitnessRoute(witnessRoute)) &&
    (enrolment === null || isEnrolment(enrolment)) &&
    (coordinator === null || isHexOf(coordinator, 0, LONGEST_SEALED_BYTES)) &&
    isObjectSet(active) &&
    (staged === null || (isObjectSet(staged) && coordinator !== null)) &&
    typeof cleared === 'boolean';
  if (!isWhole) return null;
  const record = value as SealedPersona;
  // These two rely on the types checked above, so they have to come last.
  return isEmptiedWhenCleared(record) && belongsToMarker(record, marker) ? record : null;
}

/**
 * A cleared record keeps its coordinator but no objects, staged ones included. Its inner key is
 * gone, so an object left in it could not be opened.
 */
const isEmptiedWhenCleared = ({ cleared, coordinator, active, staged }: SealedPersona): boolean =>
  !cleared || (coordinator !== null && staged === null && active.vault.length + active.sessions.length === 0);

function belongsToMarker({ installation, enrolment, ...record }: SealedPersona, marker: PersonaMarker): boolean {
  // No record belongs to a superseded marker, whatever its installation.
  if (marker.state === 'superseded' || marker.installation !== installation) return false;
  // Without an enrolment the marker may not claim one either.
  if (!enrolment) return marker.subject === null && marker.writer === null && marker.digest === null;
  const { subject, writer, digest } = enrolment;
  // The cheap comparisons come first. The proof runs when this very enrolment object wasn't yet
  // found to fit this very route object; a record parsed anew has new objects and is proven again.
  return (
    record.coordinator !== null &&
    marker.state !== 'prepared' &&
    marker.subject === subject &&
    marker.writer === writer &&
    marker.digest === digest &&
    (proven.get(enrolment) === record.witnessRoute || isProven(enrolment, record))
  );
}

/** What was found to fit. An enrolment, its route and its seed never change (`keepsEnrolment`), and checking takes its time. */
const proven = new WeakMap<Enrolment, WitnessRoute>();

/**
 * The seed must give the enrolment's writer key, and the route's card must verify to its witness.
 * A failure isn't remembered, so it is worked out again the next time.
 */
function isProven(
  enrolment: Enrolment,
  { writerSeed, witnessRoute }: Omit<SealedPersona, 'installation' | 'enrolment'>,
) {
  if (!witnessRoute || writerOf(writerSeed) !== enrolment.writer) return false;
  if (witnessOf(witnessRoute) !== enrolment.witness) return false;
  proven.set(enrolment, witnessRoute);
  return true;
}

/** The public key by which the witness knows this installation. */
export function writerOf(writerSeed: string): string {
  // The bytes of the secret seed are wiped even if deriving the key throws.
  const seed = fromHex(writerSeed);
  try {
    return toHex(ed25519PublicKeyOf(seed));
  } finally {
    wipe(seed);
  }
}

function witnessOf(route: WitnessRoute): string | null {
  try {
    return verifyWitnessCard(route);
  } catch {
    // Null equals no witness, since `isEnrolment` has already required a hex key there. So a card
    // that doesn't verify makes the record unfit instead of throwing.
    return null;
  }
}

const isEnrolment = (value: unknown): value is Enrolment =>
  isRecord(value) && hasExactly(value, ENROLMENT_FIELDS) && Object.values(value).every(isHexKey);

function isWitnessRoute(value: unknown): value is WitnessRoute {
  if (!isRecord(value) || !hasExactly(value, ROUTE_FIELDS)) return false;
  const { routeId, pairedRouteSecret, card, cardSerial, cardVerifiedAt, relayUrls } = value;
  return (
    isRouteId(routeId) &&
    isHexKey(pairedRouteSecret) &&
    isHexOf(card, 1, LONGEST_CARD_BYTES) &&
    isDecimal(cardSerial, LAST_SERIAL) &&
    isDecimal(cardVerifiedAt, LAST_SERIAL) &&
    Array.isArray(relayUrls) &&
    areRelays(relayUrls)
  );
}

/**
 * An empty result and a throw both count as no.
 */
function areRelays(urls: readonly unknown[]): boolean {
  try {
    return checkTovrelRelays(urls.map(String)).length > 0;
  } catch {
    return false;
  }
}

function isObjectSet(value: unknown): value is SealedObjectSet {
  if (!isRecord(value) || !hasExactly(value, ['vault', 'sessions'])) return false;
  const { vault, sessions } = value;
  return areObjects(vault, MOST_VAULT_OBJECTS, isVaultObject) && areObjects(sessions, MOST_SESSIONS, isSession);
}

/**
 * Checks the number, then each object, and then that no id comes twice. Two sessions with one id
 * in generations 1 and 2 give a set of size 1 for a length of 2, and fail.
 */
const areObjects = (
  value: unknown,
  most: number,
  isWhole: (value: Readonly<Record<string, unknown>>) => boolean,
): boolean =>
  Array.isArray(value) &&
  value.length <= most &&
  value.every((each) => isRecord(each) && isWhole(each)) &&
  new Set(value.map(({ id }) => id)).size === value.length;

const isVaultObject = (value: Readonly<Record<string, unknown>>): boolean =>
  hasExactly(value, ['id', 'sealed']) && isVaultId(value.id) && isSealed(value.sealed);

const isSession = (value: Readonly<Record<string, unknown>>): boolean =>
  hasExactly(value, ['id', 'generation', 'sealed']) &&
  isHexKey(value.id) &&
  isGeneration(value.generation) &&
  isSealed(value.sealed);

export const isVaultId = (value: unknown): value is string => isHexOf(value, 1, LONGEST_ID_BYTES);

/**
 * Generations start at 1. They are kept as decimal text, because the largest is beyond what a
 * JavaScript number holds exactly.
 */
export const isGeneration = (value: unknown): value is string => isDecimal(value, LAST_GENERATION) && value !== '0';

export const isSealed = (value: unknown): value is Uint8Array =>
  ArrayBuffer.isView(value) && value.byteLength >= SHORTEST_SEALED_BYTES && value.byteLength <= LONGEST_SEALED_BYTES;

/**
 * Takes one spelling for each number: '7' passes, '07', '+7' and '' don't. The pattern stops at 20
 * digits before `BigInt` sees the text, and the comparison does the rest.
 */
const isDecimal = (value: unknown, last: bigint): value is string =>
  typeof value === 'string' && /^(?:0|[1-9]\d{0,19})$/.test(value) && BigInt(value) <= last;

/**
 * `least` and `most` count bytes, two digits each: 'ab' is one byte. Capital letters fail, so that
 * equal bytes are equal text. With `least` 0 the empty text passes.
 */
const isHexOf = (value: unknown, least: number, most: number): value is string =>
  typeof value === 'string' &&
  value.length % 2 === 0 &&
  value.length >= 2 * least &&
  value.length <= 2 * most &&
  /^[0-9a-f]*$/.test(value);

/** Whether the enrolment stayed the same: it never changes in the life of an installation. */
export function keepsEnrolment(before: SealedPersona, after: SealedPersona): boolean {
  // Before the enrolment anything may still change, so the write that brings it passes. Afterwards
  // a record without it, or with another route or seed, is refused.
  if (!before.enrolment) return true;
  return (
    isSameText(before.enrolment, after.enrolment) &&
    isSameText(before.witnessRoute, after.witnessRoute) &&
    before.writerSeed === after.writerSeed
  );
}
