import { concatBytes, fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { isXOnlyPubkey } from '../../crypto/nostr-keys.ts';
import { KINDS } from '../../room/kinds.ts';
import { CanonicalReader, FormatError } from './canonical-reader.ts';
import { encodeCanonical, fields } from './canonical-writer.ts';
import {
  type CredentialRules,
  type CredentialSummary,
  checkPersonCredential,
  type PersonCredential,
} from './person-credential.ts';

/** The certificate that a device of a person may hold a leaf in a group's tree. */
export type LeafBinding = {
  readonly leafId: string;
  /** The key with which the leaf signs in the group. */
  readonly signatureKey: string;
  readonly credential: PersonCredential;
  readonly device: string;
  /** Whole seconds. */
  readonly expiresAt: number;
  /** The home server that keeps the group's records for this leaf. */
  readonly homeBox: string;
};

const MOST_BYTES = 8125;
const VERSION = 1;
const LABEL = utf8('QMLS/1 leaf-binding');
const IDENTITY_PREFIX = utf8('qmls1');
const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;
const MOST_TAGS = 16;
const MOST_TAG_ITEMS = 8;
const MOST_ITEM_BYTES = 512;
const MOST_CONTENT_BYTES = 1024;

/** A signed binding is the unsigned one with an eighth field: these bytes and the signature. */
const UNSIGNED_START = 0xa7;
const SIGNED_START = 0xa8;
const SIGNATURE_FIELD = [8, 0x58, 0x40];

/** The digest that the device signs: of the binding's bytes without a signature. */
export const leafBindingDigest = (bytes: Uint8Array): Uint8Array => sha256(concatBytes(LABEL, bytes));

export function parseLeafBinding(bytes: Uint8Array): LeafBinding {
  if (bytes.length > MOST_BYTES) throw new FormatError('TooLarge');
  const reader = new CanonicalReader(bytes);
  reader.map(7);
  if (reader.field(1).uint() !== VERSION) throw new FormatError('UnsupportedVersion');
  const identity = reader.field(2).bytes(IDENTITY_PREFIX.length + KEY_BYTES);
  if (!IDENTITY_PREFIX.every((byte, at) => identity[at] === byte)) throw new FormatError('BadLeafIdentity');
  const binding = {
    leafId: toHex(identity.subarray(IDENTITY_PREFIX.length)),
    signatureKey: toHex(reader.field(3).bytes(KEY_BYTES)),
    credential: readCredential(reader.field(4)),
    device: toHex(reader.field(5).bytes(KEY_BYTES)),
    expiresAt: reader.field(6).time(),
    homeBox: toHex(reader.field(7).bytes(KEY_BYTES)),
  };
  reader.end();
  return binding;
}

/** Writes a binding for `parseLeafBinding`. Its device has still to sign the bytes. */
export function encodeLeafBinding({ leafId, signatureKey, credential, device, expiresAt, homeBox }: LeafBinding) {
  const { pubkey, created_at: createdAt, tags, content, sig } = credential;
  return encodeCanonical(
    fields(
      VERSION,
      concatBytes(IDENTITY_PREFIX, fromHex(leafId)),
      fromHex(signatureKey),
      fields(fromHex(pubkey), createdAt, tags, content, fromHex(sig)),
      fromHex(device),
      expiresAt,
      fromHex(homeBox),
    ),
  );
}

export const signedLeafBinding = (unsigned: Uint8Array, signature: string): Uint8Array =>
  concatBytes(Uint8Array.of(SIGNED_START), unsigned.subarray(1), Uint8Array.from(SIGNATURE_FIELD), fromHex(signature));

export function splitLeafBinding(signed: Uint8Array): { readonly unsigned: Uint8Array; readonly signature: string } {
  const end = signed.length - SIGNATURE_BYTES - SIGNATURE_FIELD.length;
  const isSigned =
    end > 0 && signed[0] === SIGNED_START && SIGNATURE_FIELD.every((byte, at) => signed[end + at] === byte);
  if (!isSigned) throw new FormatError('Malformed');
  return {
    unsigned: signed.slice(0, end).fill(UNSIGNED_START, 0, 1),
    signature: toHex(signed.subarray(-SIGNATURE_BYTES)),
  };
}

function readCredential(reader: CanonicalReader): PersonCredential {
  reader.map(5);
  return {
    kind: KINDS.CREDENTIAL,
    pubkey: toHex(reader.field(1).bytes(KEY_BYTES)),
    created_at: reader.field(2).time(),
    tags: reader.field(3).array(MOST_TAGS, () => {
      const tag = reader.array(MOST_TAG_ITEMS, () => reader.text(MOST_ITEM_BYTES));
      if (tag.length === 0) throw new FormatError('Malformed');
      return tag;
    }),
    content: reader.field(4).text(MOST_CONTENT_BYTES),
    sig: toHex(reader.field(5).bytes(SIGNATURE_BYTES)),
  };
}

/** Whether the device may hold the leaf now. The caller checks the binding's signature apart from this. */
export function checkLeafBinding(binding: LeafBinding, rules: CredentialRules): CredentialSummary {
  if (!isXOnlyPubkey(binding.device)) throw new FormatError('BadDeviceKey');
  const credential = checkPersonCredential(binding.credential, rules);
  if (credential.device !== binding.device) throw new FormatError('CredentialWrongDevice');
  if (binding.expiresAt <= rules.now) throw new FormatError('BindingExpired');
  if (binding.expiresAt > credential.expiresAt) throw new FormatError('BindingOutlivesCredential');
  return credential;
}
