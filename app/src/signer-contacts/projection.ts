/*
 * Opens a sealed copy of the person's contacts and reads it into checked values. `openProjection`
 * checks the envelope, has the signer decrypt the copy's key, opens the text with it and hands the
 * JSON to `readProjection`. There each contact must first pass `isAllowed`, which holds its raw
 * fields against the scopes that the copy itself names, and then `readContact`, which keeps only
 * the fields of `ProjectedContact`. Neither the current time nor the pairing is consulted here:
 * `expiresAt`, `isRevoked` and `grantId` are handed on for the caller to judge.
 */
import { isFiniteNumber, isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { openAesGcm } from '../../../lib/crypto/aes-gcm.ts';
import { fromUtf8, wipe } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { isShortHex } from './pairing.ts';
import { BLOCKS, CHECK_RECORDS, CHECKS, DIRECTORY, readScopes, type Scope, TIER } from './scopes.ts';

/** How near a contact is, from `none` to family. */
export const TIERS = ['none', 'ken', 'kith', 'kin'] as const;
export type Tier = (typeof TIERS)[number];
const CHECK_METHODS = ['words', 'in-person', 'nip05', 'app-attested'] as const;
const VERIFICATIONS = ['unverified', 'proven', 'mutual'] as const;
export type Verification = (typeof VERIFICATIONS)[number];

/** A person has made sure of a key. `checkedAt` is in milliseconds. */
export type CheckRecord = {
  readonly pubkey: string;
  readonly method: (typeof CHECK_METHODS)[number];
  readonly checkedAt: Seconds;
};

/** A contact of the person, as far as their application shares it. */
export type ProjectedContact = {
  readonly contactId: string;
  readonly identities: readonly { readonly pubkey: string; readonly verification: Verification | null }[];
  /**
   * Empty when no name was told, or when nothing visible is left of it.
   */
  readonly name: string;
  /**
   * Null when no known tier was told, whereas `none` is a tier that the application did tell.
   */
  readonly tier: Tier | null;
  readonly isBlocked: boolean;
  readonly checks: readonly CheckRecord[];
};

/** A copy of the contacts. */
export type Projection = {
  readonly grantId: string;
  readonly scopes: readonly Scope[];
  readonly issuedAt: Seconds;
  readonly expiresAt: Seconds;
  readonly publishedAt: Seconds;
  readonly maxClock: number;
  readonly isRevoked: boolean;
  readonly isTruncated: boolean;
  readonly contacts: readonly ProjectedContact[];
};

const KEY_BYTES = 32;
/** A sealed text has one of these lengths, so that relays learn little of how many people the account knows. */
const SIZES: readonly unknown[] = [4096, 8192, 16_384, 32_768, 65_536];
/**
 * In letters of the whole envelope. The largest size, 65,536 bytes, takes 87,384 letters in
 * base64, which leaves room for the key, the nonce and the JSON around them.
 */
export const LONGEST_PROJECTION = 100_000;

/** `decrypt` asks the person's signer for the copy's own key. Null for whatever is no such copy. */
export async function openProjection(
  content: string,
  decrypt: (text: string) => Promise<string>,
): Promise<Projection | null> {
  // The length is checked first, so that an overlong text is never parsed.
  const envelope = content.length <= LONGEST_PROJECTION ? parseJson(content) : null;
  if (!isRecord(envelope) || envelope.v !== 2 || !SIZES.includes(envelope.b)) return null;
  const [sealedKey, iv, ct] = [envelope.k, envelope.iv, envelope.ct];
  if (typeof sealedKey !== 'string' || typeof iv !== 'string' || typeof ct !== 'string') return null;
  // not caught: the signer may answer the next time
  const [key, nonce, sealed] = [await decrypt(sealedKey), iv, ct].map(fromBase64);
  // The signer's answer is base64 text as well, and must decode to exactly 32 bytes. A part that
  // does not decode is null here.
  if (key?.length !== KEY_BYTES || !nonce || !sealed) return null;
  let plain: Uint8Array | null = null;
  try {
    plain = openAesGcm(sealed, key, nonce, new Uint8Array());
    // The text starts with four bytes, big-endian, that give the length of the JSON; the rest is
    // filling.
    const length = new DataView(plain.buffer, plain.byteOffset).getUint32(0);
    // The opened size must be the one that the envelope names. Of 4096 bytes at most 4092 can be
    // JSON, so a greater length is refused rather than cut short.
    if (plain.length !== envelope.b || length > plain.length - 4) return null;
    return readProjection(parseJson(fromUtf8(plain.subarray(4, 4 + length))));
  } catch {
    return null;
  } finally {
    // Runs on success as on failure. `plain` is still null here when the opening threw.
    wipe(key);
    wipe(plain);
  }
}

function fromBase64(text: string): Uint8Array | null {
  try {
    // `atob` gives one letter for each byte, with codes up to 255, and throws on what is not
    // base64.
    return Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
  } catch {
    return null;
  }
}

/** Null also where one contact tells more than was granted: nothing of that is kept. */
export function readProjection(value: unknown): Projection | null {
  if (!isRecord(value) || value.v !== 2 || !isShortHex(value.grantId) || !Array.isArray(value.contacts)) return null;
  const { grantId, issuedAt, expiresAt, frontier } = value;
  if (!isTime(issuedAt) || !isTime(expiresAt) || expiresAt < issuedAt || !isRecord(frontier)) return null;
  const { maxClock, opCount, publishedAt, deviceId } = frontier;
  // `opCount` and `deviceId` are required for a sound copy, though neither is handed on.
  if (!isTime(maxClock) || !isTime(opCount) || !isTime(publishedAt) || !isShortHex(deviceId)) return null;
  const scopes = readScopes(value.scopes);
  const contacts = new Map<string, ProjectedContact>();
  for (const each of value.contacts as readonly unknown[]) {
    // The raw contact is judged before it is read, because reading drops the fields that would
    // show an excess.
    const contact = isRecord(each) && isAllowed(each, scopes) ? readContact(each) : null;
    if (!contact) return null;
    // Of two contacts with one id the first stays, but the second must still be sound.
    if (!contacts.has(contact.contactId)) contacts.set(contact.contactId, contact);
  }
  return {
    grantId,
    scopes,
    issuedAt,
    expiresAt,
    publishedAt,
    maxClock,
    isRevoked: value.revoked === true,
    isTruncated: value.truncated === true,
    contacts: [...contacts.values()],
  };
}

const isTime = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

type Raw = Readonly<Record<string, unknown>>;

/** What a contact may tell under which scopes. */
const FIELDS: Readonly<Record<string, readonly Scope[] | null>> = {
  displayName: [DIRECTORY],
  contactMethods: [DIRECTORY],
  effectiveTier: [DIRECTORY, TIER],
  tierSource: [DIRECTORY, TIER],
  roles: [DIRECTORY, 'obrin.contacts.read:roles'],
  checks: [DIRECTORY, CHECK_RECORDS],
  blocked: [BLOCKS],
  avatar: null,
  type: null,
  linkedPubkeys: null,
};

/**
 * Without the directory scope only blocked contacts may appear, and only under the blocks scope.
 */
function isAllowed(contact: Raw, scopes: readonly Scope[]): boolean {
  // A field with null in `FIELDS` gives false here, so no scope ever allows it.
  const has = (needed: readonly Scope[] | null) => needed?.every((scope) => scopes.includes(scope)) ?? false;
  if (!has([DIRECTORY]) && !(contact.blocked === true && has([BLOCKS]))) return false;
  // Being present is what counts, not the value: `blocked: false` without the blocks scope, or
  // `avatar: null`, refuses the contact. A field that `FIELDS` does not list passes here.
  if (!Object.entries(FIELDS).every(([field, needed]) => contact[field] === undefined || has(needed))) return false;
  const methods = listOf(contact.contactMethods);
  const areMethodsAllowed = methods.every(({ kind }) => {
    // The kind is looked up among the known scopes. An unknown kind finds none and is refused,
    // whatever was granted.
    const [scope] = readScopes([`obrin.contacts.read:method:${kind}`]);
    return scope !== undefined && has([scope]);
  });
  // Verification sits inside the entries, where `FIELDS` does not reach, so it is looked for
  // separately.
  const isVerified = [...methods, ...listOf(contact.identities)].some(({ verification }) => verification !== undefined);
  return areMethodsAllowed && (!isVerified || has([DIRECTORY, CHECKS]));
}

const listOf = (value: unknown): readonly Raw[] => (Array.isArray(value) ? value.filter(isRecord) : []);

const MOST_IDENTITIES = 16;
const MOST_CHECKS = 128;
const LONGEST_NAME = 100;
/** Marks that turn or hide what stands beside them. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const HIDDEN = /[\u0000-\u001f\u007f-\u009f\u200b-\u200f\u2028-\u202e\u2066-\u2069]/g;

/**
 * Only an unsound `contactId` fails the contact. Unsound identities and checks are left out one by
 * one, after the cut: a bad entry among the first 16 identities still uses up a place.
 */
function readContact(raw: Raw): ProjectedContact | null {
  const { contactId, displayName, effectiveTier, blocked } = raw;
  if (!isShortHex(contactId)) return null;
  const name = typeof displayName === 'string' ? displayName.replace(HIDDEN, '').trim() : '';
  return {
    contactId,
    identities: listOf(raw.identities)
      .slice(0, MOST_IDENTITIES)
      .flatMap(({ pubkey, verification }) =>
        isHexKey(pubkey) ? [{ pubkey, verification: oneOf(VERIFICATIONS, verification) }] : [],
      ),
    name: [...name].slice(0, LONGEST_NAME).join(''),
    tier: oneOf(TIERS, effectiveTier),
    isBlocked: blocked === true,
    checks: listOf(raw.checks)
      .slice(0, MOST_CHECKS)
      .flatMap(({ pubkey, method: named, checkedAt }) => {
        const method = oneOf(CHECK_METHODS, named);
        return isHexKey(pubkey) && method && isFiniteNumber(checkedAt) && isTime(checkedAt)
          ? [{ pubkey, method, checkedAt }]
          : [];
      }),
  };
}

const oneOf = <T>(values: readonly T[], value: unknown): T | null => values.find((each) => each === value) ?? null;
