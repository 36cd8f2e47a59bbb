import { GCM_TAG_BYTES } from '../crypto/aes-gcm.ts';
import { hkdfSha256 } from '../crypto/hash.ts';
import { encodeMetadata, envelopeFileName, envelopeMediaType } from './envelope-metadata.ts';

/**
 * An encrypted file: a header, then records of one mebibyte, each sealed with AES-256-GCM. In them stand the metadata,
 * the file, and a filling up to a size that many files share, so that the length says little about the file.
 *
 * Header: magic (8 bytes), record size (4), record count (4), nonce prefix (8), salt (32; in the newest format only).
 */

export const ENVELOPE_RECORD_BYTES = 1_048_576;
export const ENVELOPE_MEDIA_TYPE = 'application/vnd.tavrick.encrypted';
/** A sealed record as it lies in the envelope. The last one may be shorter. */
export const SEALED_RECORD_BYTES = ENVELOPE_RECORD_BYTES + GCM_TAG_BYTES;

const MAX_RECORDS = 258;
const MIN_PADDED_BYTES = 65_536;
const MAGIC_BYTES = 8;
const RECORD_SIZE_AT = 8;
const RECORD_COUNT_AT = 12;
const NONCE_PREFIX_AT = 16;
const SALT_AT = 24;
/** The longest header. */
export const ENVELOPE_HEADER_BYTES = 56;
const INDEX_BYTES = 4;
const RECORD_KEY_LABEL = 'tavrick-aes-256-gcm-chunked/v2';

const CURRENT_FORMAT = 'TVRKENC2';
/** Where the header ends. Files of the two older formats lie on servers and in saved messages. */
const HEADER_LENGTHS = new Map([
  [CURRENT_FORMAT, ENVELOPE_HEADER_BYTES],
  ['TVRKENC1', SALT_AT],
  ['PLWKENC1', SALT_AT],
]);

type Bytes = Uint8Array<ArrayBuffer>;

export type EnvelopeHeader = {
  readonly bytes: Bytes;
  readonly recordCount: number;
  readonly noncePrefix: Uint8Array;
  /** Null in the older formats, whose records use the file key itself. */
  readonly salt: Uint8Array | null;
};

export function writeHeader(recordCount: number, noncePrefix: Uint8Array, salt: Uint8Array): EnvelopeHeader {
  const bytes = new Uint8Array(ENVELOPE_HEADER_BYTES);
  const view = new DataView(bytes.buffer);
  new TextEncoder().encodeInto(CURRENT_FORMAT, bytes);
  view.setUint32(RECORD_SIZE_AT, ENVELOPE_RECORD_BYTES);
  view.setUint32(RECORD_COUNT_AT, recordCount);
  bytes.set(noncePrefix, NONCE_PREFIX_AT);
  bytes.set(salt, SALT_AT);
  return { bytes, recordCount, noncePrefix, salt };
}

/** `start` is the envelope or its beginning, `totalLength` the length of the whole. */
export function parseEnvelopeHeader(start: Uint8Array, totalLength: number): EnvelopeHeader {
  const length = HEADER_LENGTHS.get(formatOf(start));
  if (!length || start.length < length) throw new Error('This is not a Pellowick encrypted envelope.');
  const bytes = new Uint8Array(start.subarray(0, length));
  const view = new DataView(bytes.buffer);
  const recordCount = view.getUint32(RECORD_COUNT_AT);
  if (view.getUint32(RECORD_SIZE_AT) !== ENVELOPE_RECORD_BYTES || recordCount < 1 || recordCount > MAX_RECORDS) {
    throw new Error('The Pellowick envelope header is invalid.');
  }
  const longest = length + recordCount * SEALED_RECORD_BYTES;
  // the last record holds at least one byte
  const shortest = longest - ENVELOPE_RECORD_BYTES + 1;
  if (totalLength < shortest || totalLength > longest) throw new Error('The Pellowick envelope length is invalid.');
  return {
    bytes,
    recordCount,
    noncePrefix: bytes.subarray(NONCE_PREFIX_AT, SALT_AT),
    salt: length > SALT_AT ? bytes.subarray(SALT_AT) : null,
  };
}

const formatOf = (start: Uint8Array) => new TextDecoder().decode(start.subarray(0, MAGIC_BYTES));

export type EnvelopeDescription = {
  readonly format: string;
  readonly headerBytes: number;
  readonly recordCount: number;
};

/** What the outside of an envelope tells, before anybody trusts it. */
export function describeEnvelope(start: Uint8Array, totalLength = start.length): EnvelopeDescription {
  if (!Number.isSafeInteger(totalLength) || totalLength < start.length) {
    throw new Error('The Pellowick envelope length is invalid.');
  }
  const { bytes, recordCount } = parseEnvelopeHeader(start, totalLength);
  return Object.freeze({ format: formatOf(bytes), headerBytes: bytes.length, recordCount });
}

/** A new copy of the key under which the records are sealed. */
export const deriveRecordKey = (fileKey: Uint8Array, { salt }: EnvelopeHeader): Uint8Array =>
  salt ? hkdfSha256(fileKey, RECORD_KEY_LABEL, salt) : new Uint8Array(fileKey);

/** The nonce of a record, and the context that ties it to its place in this envelope. */
export function recordSeal({ bytes, noncePrefix }: EnvelopeHeader, index: number): { nonce: Bytes; context: Bytes } {
  return { nonce: withIndex(noncePrefix, index), context: withIndex(bytes, index) };
}

function withIndex(bytes: Uint8Array, index: number): Bytes {
  const result = new Uint8Array(bytes.length + INDEX_BYTES);
  result.set(bytes);
  new DataView(result.buffer).setUint32(bytes.length, index);
  return result;
}

/** The length of metadata, file and filling together. */
export function paddedEnvelopeLength(length: number): number {
  if (length > ENVELOPE_RECORD_BYTES) return Math.ceil(length / ENVELOPE_RECORD_BYTES) * ENVELOPE_RECORD_BYTES;
  let padded = MIN_PADDED_BYTES;
  while (padded < length) padded *= 2;
  return padded;
}

/** How long the envelope of a file will be: servers count that, not the file. */
export function sealedLength(size: number, name: string, type: string): number {
  const about = { name: envelopeFileName(name), size, type: envelopeMediaType(type) };
  const padded = paddedEnvelopeLength(encodeMetadata(about).length + size);
  return ENVELOPE_HEADER_BYTES + padded + Math.ceil(padded / ENVELOPE_RECORD_BYTES) * GCM_TAG_BYTES;
}
