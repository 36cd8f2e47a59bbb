import { isHexKey } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { eventId, type NostrEvent } from '../../nostr/event.ts';
import { PERSON_CREDENTIAL_MAX_SECONDS } from '../../room/credentials/device-credential.ts';
import { KINDS } from '../../room/kinds.ts';
import { FormatError } from './canonical-reader.ts';

/** Its id is never taken from outside. */
export type PersonCredential = Omit<NostrEvent, 'id'>;

export type CredentialSummary = {
  readonly id: string;
  /** The person who vouches for the device. */
  readonly identity: string;
  readonly device: string;
  /** Whole seconds. */
  readonly expiresAt: number;
};

export type CredentialRules = {
  /** Whole seconds. */
  readonly now: number;
  /** The person to whom the credential must belong. Any person, when left out. */
  readonly identity?: string | undefined;
  /** Ids of credentials. */
  readonly revoked: readonly string[];
};

/** Clocks differ by as much. */
const AHEAD_SECONDS = 600;
const DECIMAL = /^(0|[1-9]\d{0,15})$/;

/**
 * Whether a person vouches for a device. Stricter than rooms and boards are: every member of a group has to come to the same
 * answer, or the group falls apart.
 */
export function checkPersonCredential(
  credential: PersonCredential,
  { now, identity, revoked }: CredentialRules,
): CredentialSummary {
  const { pubkey, created_at: createdAt } = credential;
  if (credential.kind !== KINDS.CREDENTIAL) throw new FormatError('CredentialMalformed');
  const id = eventId(credential);
  if (!verifyDigest(credential.sig, fromHex(id), pubkey)) throw new FormatError('CredentialSignatureInvalid');

  const [subject, scope] = ['d', 'scope'].map((name) => onlyValue(credential, name));
  if (subject !== pubkey || scope !== 'person') throw new FormatError('CredentialNotPersonScoped');
  if (identity !== undefined && identity !== pubkey) throw new FormatError('CredentialWrongIdentity');
  const device = onlyValue(credential, 'device');
  if (!isHexKey(device)) throw new FormatError('CredentialMalformed');

  const expiration = onlyValue(credential, 'expiration') ?? '';
  const expiresAt = Number(expiration);
  if (!DECIMAL.test(expiration) || !Number.isSafeInteger(expiresAt)) throw new FormatError('CredentialMalformed');
  if (expiresAt <= now) throw new FormatError('CredentialExpired');
  if (createdAt > now + AHEAD_SECONDS) throw new FormatError('CredentialNotYetValid');
  if (expiresAt - Math.min(createdAt, now) > PERSON_CREDENTIAL_MAX_SECONDS) {
    throw new FormatError('CredentialLifetimeTooLong');
  }
  if (revoked.includes(id)) throw new FormatError('CredentialRevoked');
  return { id, identity: pubkey, device, expiresAt };
}

/** A tag that stands there twice could be read in two ways. */
function onlyValue({ tags }: PersonCredential, name: string): string | undefined {
  const [tag, second] = tags.filter((each) => each[0] === name);
  if (second) throw new FormatError('CredentialMalformed');
  return tag && (tag[1] ?? '');
}
