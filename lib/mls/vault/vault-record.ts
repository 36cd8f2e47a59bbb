import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromHex, fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { checkPersonCredential } from '../formats/person-credential.ts';

/** The public part of this browser's device. */
export type VaultDevice = {
  readonly persona: string;
  readonly device: string;
  readonly credentialId: string;
  /** Whole seconds. */
  readonly credentialExpiresAt: number;
};

export type DeviceCustody = VaultDevice & {
  /** The secret key. Each reader of a record wipes it. */
  readonly secretKey: Uint8Array;
  /** The person's credential for the device. */
  readonly credential: NostrEvent;
};

type SigningMethod = 'signLeafBindingV1/1' | 'signBoxRequestV1/1';

/** A permission that holds until the person takes it back: signatures of one kind, for one home box. */
export type SigningScope = {
  /** The origin of the page for which the device signs. */
  readonly principal: string;
  readonly persona: string;
  readonly device: string;
  readonly homeBox: string;
  readonly method: SigningMethod;
};

export type ConsentPolicy = {
  readonly approved: readonly SigningScope[];
  /** The ids of revoked credentials. */
  readonly revoked: readonly string[];
};

/**
 * How a request to sign a leaf binding or an invitation ended. The same request is answered from here, so the person is not asked twice.
 */
export type SignJournalEntry = {
  /** The revision of the context in which the request was signed. */
  readonly revision: string;
  readonly principal: string;
  readonly handle: string;
  readonly operation: string;
  readonly bodyHash: string;
  readonly digest: string;
  /** Whole seconds. */
  readonly deadline: number;
  readonly outcome:
    | { readonly ok: true; readonly signature: string; readonly homeBox: string }
    | { readonly ok: false; readonly refusal: 'denied' };
};

/** The keys and permissions with which this browser signs for a person in private groups. */
export type TypedVaultRecord = {
  readonly version: 1;
  readonly persona: string;
  readonly installation: string;
  readonly device: DeviceCustody;
  readonly policy: ConsentPolicy;
  readonly journal: readonly SignJournalEntry[];
  /** The keys of devices that were replaced here. */
  readonly retired: readonly string[];
  /** Whether the record came from a vault without a witness. */
  readonly migrated: boolean;
};

export type VaultOwner = Pick<TypedVaultRecord, 'persona' | 'installation'>;

export const MOST_APPROVED = 1024;
export const MOST_REVOKED = 4096;
export const MOST_JOURNAL_ENTRIES = 1024;
export const MOST_RETIRED = 1024;

const RECORD_FIELDS = ['version', 'persona', 'installation', 'device', 'policy', 'journal', 'retired', 'migrated'];
const DEVICE_FIELDS = ['persona', 'scalar', 'device', 'credential', 'credentialId', 'credentialExpiresAt'];
const ENTRY_FIELDS = ['revision', 'principal', 'handle', 'operation', 'bodyHash', 'digest', 'deadline', 'outcome'];
const SIGNATURE = /^[0-9a-f]{128}$/;

/** Writes the record. The caller wipes the bytes. */
export function encodeVaultRecord(record: TypedVaultRecord): Uint8Array {
  const { version, persona, installation, policy, journal, retired, migrated } = record;
  const { secretKey, ...known } = record.device;
  const device = { ...known, scalar: toHex(secretKey) };
  return utf8(JSON.stringify({ version, persona, installation, device, policy, journal, retired, migrated }));
}

/** Null for a record that is damaged or belongs to another person. Signatures in the journal are checked by the callers that use them. */
export function readVaultRecord(bytes: Uint8Array, { persona, installation }: VaultOwner): TypedVaultRecord | null {
  const value = parse(bytes);
  if (!isRecord(value) || !hasExactly(value, RECORD_FIELDS)) return null;
  if (value.version !== 1 || value.persona !== persona || value.installation !== installation) return null;
  const { policy, journal, retired, migrated } = value;
  if (!isPolicy(policy, persona) || !isJournal(journal) || typeof migrated !== 'boolean') return null;
  if (!isListOf(retired, MOST_RETIRED, isHexKey)) return null;
  const device = readDevice(value.device, persona);
  if (!device) return null;
  if (!retired.includes(device.device)) {
    return { version: 1, persona, installation, device, policy, journal, retired, migrated };
  }
  wipe(device.secretKey);
  return null;
}

function parse(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(fromUtf8(bytes));
  } catch {
    return undefined;
  }
}

function readDevice(value: unknown, persona: string): DeviceCustody | null {
  if (!isRecord(value) || !hasExactly(value, DEVICE_FIELDS) || value.persona !== persona) return null;
  const { scalar, device, credentialId, credentialExpiresAt } = value;
  const credential = readEvent(value.credential);
  if (!isHexKey(scalar) || !credential || credential.id !== credentialId) return null;
  const secretKey = fromHex(scalar);
  try {
    // a credential that has run out since is still read: it can be renewed
    const checked = checkPersonCredential(credential, { now: credential.created_at, identity: persona, revoked: [] });
    const isWhole =
      checked.id === credentialId &&
      checked.expiresAt === credentialExpiresAt &&
      checked.device === device &&
      publicKeyOf(secretKey) === device;
    if (isWhole) return { persona, secretKey, device, credential, credentialId, credentialExpiresAt };
  } catch {
    // there is no credential of this person, or no key
  }
  wipe(secretKey);
  return null;
}

function isPolicy(value: unknown, persona: string): value is ConsentPolicy {
  if (!isRecord(value) || !hasExactly(value, ['approved', 'revoked'])) return false;
  const isOwn = (scope: unknown): scope is SigningScope => isSigningScope(scope) && scope.persona === persona;
  return isListOf(value.approved, MOST_APPROVED, isOwn) && isListOf(value.revoked, MOST_REVOKED, isHexKey);
}

export function isSigningScope(value: unknown): value is SigningScope {
  if (!isRecord(value)) return false;
  const { principal, persona, device, homeBox, method } = value;
  const isMethod = method === 'signLeafBindingV1/1' || method === 'signBoxRequestV1/1';
  return isMethod && isName(principal) && [persona, device, homeBox].every(isHexKey);
}

export const isSameScope = (a: SigningScope, b: SigningScope): boolean => scopeText(a) === scopeText(b);

const scopeText = ({ principal, persona, device, homeBox, method }: SigningScope): string =>
  JSON.stringify([principal, persona, device, homeBox, method]);

function isJournal(value: unknown): value is SignJournalEntry[] {
  if (!isListOf(value, MOST_JOURNAL_ENTRIES, isEntry)) return false;
  return new Set(value.map(entryText)).size === value.length;
}

const entryText = ({ principal, handle, operation }: SignJournalEntry): string =>
  JSON.stringify([principal, handle, operation]);

function isEntry(value: unknown): value is SignJournalEntry {
  if (!isRecord(value) || !hasExactly(value, ENTRY_FIELDS)) return false;
  const { revision, principal, handle, operation, bodyHash, digest, deadline, outcome } = value;
  if (typeof revision !== 'string' || !isName(principal) || !isWholeNumber(deadline) || deadline < 0) return false;
  if (![handle, operation, bodyHash, digest].every(isHexKey) || !isRecord(outcome)) return false;
  if (outcome.ok === false) return outcome.refusal === 'denied';
  return outcome.ok === true && isSignature(outcome.signature) && isHexKey(outcome.homeBox);
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isSignature = (value: unknown): value is string => typeof value === 'string' && SIGNATURE.test(value);

const isListOf = <T>(value: unknown, most: number, isItem: (item: unknown) => item is T): value is T[] =>
  Array.isArray(value) && value.length <= most && value.every(isItem);
