import { isHexKey } from '../../check.ts';
import { fromBase64url, fromHex, fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { hkdfSha256, sha256 } from '../../crypto/hash.ts';
import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import { readStrictJson } from '../../strict-json.ts';

/** A person with an invitation link asks to be let into a group. Three of their keys each prove the same request. */
export type AdmissionRequest = {
  readonly operation: string;
  /** The person who wants to come in. */
  readonly persona: string;
  /** The device that will hold the leaf. */
  readonly engineDevice: string;
  /** The person's word for that device, as an event's fields in a list. */
  readonly credential: unknown;
  /** Whole seconds, as are all times here: how long they want to stay without another request. */
  readonly validUntil: number;
  readonly createdAt: number;
  readonly deadline: number;
  readonly digest: string;
};

const LONGEST_FRAGMENT = 1024;
const LONGEST_CORE = 16_384;
const VERSION = 4;
const LABEL = 'quendle/v4/mls-request';
const FIELDS = 17;
const ANSWERED_WITHIN_SECONDS = 90;
const LONGEST_STAY_SECONDS = 604_800;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 30;
const LAST_COUNT = 2n ** 64n - 1n;

type Invitation = { readonly id: string; readonly root: string };

/** What stands after the # of an invitation link. Null for anything else. */
export function openAdmissionFragment(fragment: string): Invitation | null {
  const bytes = fragment.length <= LONGEST_FRAGMENT ? decode(fragment) : null;
  const value = bytes && readCanonical(bytes, LONGEST_FRAGMENT);
  wipe(bytes);
  if (!Array.isArray(value) || value.length !== 3 || value[0] !== VERSION) return null;
  const [, text, root] = value;
  const bearer = typeof text === 'string' ? decode(text) : null;
  try {
    if (bearer?.length !== 32 || bearer.every((byte) => byte === 0) || !isKey(root)) return null;
    return { id: toHex(hkdfSha256(bearer, 'quendle/v4/mls-invitation-id', fromHex(root))), root };
  } finally {
    wipe(bearer);
  }
}

function decode(text: string): Uint8Array | null {
  try {
    return fromBase64url(text);
  } catch {
    return null;
  }
}

/** Null unless it is a request with this invitation that can still be answered. */
export function readAdmissionRequest(text: string, invitation: Invitation, now: number): AdmissionRequest | null {
  const core = readCanonical(utf8(text), LONGEST_CORE);
  if (!Array.isArray(core) || core.length !== FIELDS) return null;
  const [version, label, id, root, author, operation, nonce, persona, browserDevice, engineDevice, rendezvous] = core;
  const [credential, commitment, count, validUntil, createdAt, deadline] = core.slice(11);
  const isFor = version === VERSION && label === LABEL && id === invitation.id && root === invitation.root;
  const areNames = [operation, nonce, commitment].every(isHexKey);
  const areKeys = [author, persona, browserDevice, engineDevice, rendezvous].every(isKey);
  const areTimes = [validUntil, createdAt, deadline].every(Number.isSafeInteger);
  if (!isFor || !areNames || !areKeys || !areTimes || !isCount(count)) return null;

  const isTimely =
    deadline === createdAt + ANSWERED_WITHIN_SECONDS &&
    now < deadline &&
    createdAt <= now + AHEAD_SECONDS &&
    validUntil > deadline &&
    validUntil - createdAt <= LONGEST_STAY_SECONDS;
  const digest = toHex(sha256(text));
  return isTimely ? { operation, persona, engineDevice, credential, validUntil, createdAt, deadline, digest } : null;
}

/** JSON as this program writes it: only one text stands for each value. */
function readCanonical(bytes: Uint8Array, most: number): unknown {
  if (bytes.length > most) return null;
  try {
    const value = readStrictJson(bytes);
    return JSON.stringify(value) === fromUtf8(bytes) ? value : null;
  } catch {
    return null;
  }
}

const isKey = (value: unknown): value is string => isHexKey(value) && isXOnlyPubkey(value);

const isCount = (value: unknown): boolean =>
  typeof value === 'string' && /^(0|[1-9]\d{0,19})$/.test(value) && BigInt(value) <= LAST_COUNT;
