import { isHexKeyInAnyCase } from '../../check.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type EventSigner, type NostrEvent, tagValue } from '../../nostr/event.ts';
import { signatureMemory } from '../../nostr/event-verifier.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { signTerms } from './sign-terms.ts';

/**
 * Lets a second key sign for a device within one application, such as a board. The certificate ends exactly when the device's
 * credential does, and is valid only with it: readers check the credential first.
 */
export type SubKeyTerms = {
  /** The device's own identity. */
  readonly identity: EventSigner;
  /** The application in which the key may sign: an identifier from `deriveScoped`. */
  readonly signerId: string;
  readonly subKeyPubkey: string;
  readonly expiresAt: Seconds;
  readonly now: Seconds;
};

export type ExpectedSubKey = {
  readonly signerId: string;
  /** The key that signed the event to which the certificate belongs. */
  readonly subKeyPubkey: string;
  readonly credential: NostrEvent;
  readonly now: Seconds;
  /** When the signed message was made, and by how much clocks may differ. */
  readonly at?: Seconds | undefined;
  readonly skewSeconds?: Seconds | undefined;
};

export type SubKeyCheck =
  | { readonly ok: true; readonly device: string; readonly subKeyPubkey: string }
  | { readonly ok: false; readonly reason: string };

const SUB_KEY_CERTIFICATE_SCOPE = 'sub';
/** The order of the tags is part of the wire format. */
const TAG_NAMES = 'd,device,expiration,scope';
const CANONICAL_DECIMAL = /^(?:0|[1-9][0-9]*)$/;

export async function createSubKeyCertificate(terms: SubKeyTerms): Promise<NostrEvent> {
  const { identity, signerId, subKeyPubkey, expiresAt, now } = terms;
  if (!isHexKeyInAnyCase(signerId)) throw new Error('signerId must be 32-byte hex');
  if (!isHexKeyInAnyCase(subKeyPubkey)) throw new Error('subKeyPubkey must be 32-byte hex');
  if (!Number.isSafeInteger(expiresAt) || expiresAt <= now) {
    throw new Error('expiresAt must be a safe integer unix timestamp in the future');
  }
  const tags = [
    ['d', signerId],
    ['device', subKeyPubkey],
    ['expiration', String(expiresAt)],
    ['scope', SUB_KEY_CERTIFICATE_SCOPE],
  ];
  return signTerms(identity, { kind: KINDS.CREDENTIAL, created_at: now, tags, content: '' }, 'certificate');
}

/** Every message of a board carries a certificate, and all messages of a device carry the same one. */
const hasValidSignature = signatureMemory(4096);

export function verifySubKeyCertificate(certificate: NostrEvent, expected: ExpectedSubKey): SubKeyCheck {
  const reason = formFault(certificate) ?? subjectFault(certificate, expected) ?? lifetimeFault(certificate, expected);
  if (reason) return { ok: false, reason };
  if (!hasValidSignature(certificate)) return { ok: false, reason: 'bad signature' };
  return { ok: true, device: certificate.pubkey.toLowerCase(), subKeyPubkey: expected.subKeyPubkey.toLowerCase() };
}

function formFault({ kind, content, tags }: NostrEvent): string | null {
  if (kind !== KINDS.CREDENTIAL) return 'wrong kind';
  if (content !== '') return 'non-empty content';
  if (tags.length !== 4) return 'wrong tag count';
  if (tags.some((tag) => tag.length !== 2)) return 'wrong tag shape';
  if (tags.map(([name]) => name).join() !== TAG_NAMES) return 'wrong tag order';
  return tags[3]?.[1] === SUB_KEY_CERTIFICATE_SCOPE ? null : 'wrong scope';
}

function subjectFault(certificate: NostrEvent, { signerId, subKeyPubkey, credential }: ExpectedSubKey): string | null {
  if (!hexEquals(tagValue(certificate, 'd') ?? '', signerId)) return 'wrong signer';
  if (!hexEquals(tagValue(certificate, 'device') ?? '', subKeyPubkey)) {
    return 'device tag does not match the message signer';
  }
  const device = tagValue(credential, 'device');
  if (!device) return 'credential missing device tag';
  return hexEquals(certificate.pubkey, device) ? null : 'wrong device';
}

function lifetimeFault(certificate: NostrEvent, { credential, now, at, skewSeconds = 0 }: ExpectedSubKey) {
  const expiry = tagValue(certificate, 'expiration') ?? '';
  const credentialExpiry = tagValue(credential, 'expiration');
  if (!CANONICAL_DECIMAL.test(expiry)) return 'non-canonical expiration';
  if (credentialExpiry === undefined) return 'credential missing expiration tag';
  if (expiry !== credentialExpiry) return 'expiration does not match the credential';
  if (Number(expiry) <= now) return 'expired';
  const isLate = at !== undefined && certificate.created_at > at + skewSeconds;
  return isLate ? 'certificate minted after the message it rode in on' : null;
}
