import { isRecord } from '../check.ts';
import { concatBytes, fromUtf8, utf8 } from '../crypto/bytes.ts';
import { cutText } from './file-names.ts';

/** What stands about a file inside its envelope, before the file itself. */
export type EnvelopeMetadata = { readonly name: string; readonly size: number; readonly type: string };

/** The largest file that a room sends. */
export const ENVELOPE_MAX_FILE_BYTES = 268_435_456;
/** Of the text in which the metadata stands. */
const MAX_METADATA_BYTES = 4096;
const LENGTH_BYTES = 4;
/** In UTF-16 units. */
const MAX_NAME_LENGTH = 180;
const MAX_TYPE_LENGTH = 255;

/** Throws when the name is too long to keep. */
export function encodeMetadata({ name, size, type }: EnvelopeMetadata): Uint8Array {
  const text = utf8(JSON.stringify({ name, size, type }));
  if (text.length > MAX_METADATA_BYTES) throw new Error('The file name is too long to store.');
  const length = new Uint8Array(LENGTH_BYTES);
  new DataView(length.buffer).setUint32(0, text.length);
  return concatBytes(length, text);
}

/**
 * Reads the beginning of the first record, and says where the file begins in it. Only the one text that `encodeMetadata`
 * writes is taken, so that an envelope cannot say more than its reader sees.
 */
export function parseEnvelopeMetadata(record: Uint8Array): { metadata: EnvelopeMetadata; prefixLength: number } {
  if (record.length < LENGTH_BYTES) throw new Error('The encrypted metadata record is truncated.');
  const length = new DataView(record.buffer, record.byteOffset).getUint32(0);
  const prefixLength = LENGTH_BYTES + length;
  if (length < 2 || length > MAX_METADATA_BYTES || prefixLength > record.length) {
    throw new Error('The encrypted metadata length is invalid.');
  }
  const { text, value } = readJson(record.subarray(LENGTH_BYTES, prefixLength));
  const { name, size, type: givenType } = value;
  if (typeof name !== 'string' || typeof givenType !== 'string' || typeof size !== 'number') {
    throw new Error('The encrypted metadata types are invalid.');
  }
  if (tidyName(name) !== name) throw new Error('The encrypted file name is invalid.');
  if (!Number.isSafeInteger(size) || size < 1 || size > ENVELOPE_MAX_FILE_BYTES) {
    throw new Error('The encrypted file size is invalid.');
  }
  const type = envelopeMediaType(givenType);
  if (Object.keys(value).length !== 3) throw new Error('The encrypted metadata shape is invalid.');
  if (JSON.stringify({ name, size, type }) !== text) throw new Error('The encrypted metadata is not canonical.');
  return { metadata: { name, size, type }, prefixLength };
}

function readJson(bytes: Uint8Array): { text: string; value: Readonly<Record<string, unknown>> } {
  try {
    const text = fromUtf8(bytes);
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return { text, value };
  } catch {
    // the same answer as for any other value
  }
  throw new Error('The encrypted metadata is invalid.');
}

/** The name as an envelope keeps it. Readers refuse a name that their own tidying would still change. */
export function envelopeFileName(given: string): string {
  let name = tidyName(given);
  // What one round removes or cuts can leave a dot, a blank or a loose accent for the next.
  for (let next = tidyName(name); next !== name; next = tidyName(name)) name = next;
  return name;
}

function tidyName(name: string): string {
  const tidy = name
    .slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
    .normalize('NFC')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must go
    .replace(/[\0-\x1f\x7f]/g, '')
    .replace(/[<>:"|?*]/g, '_')
    .replace(/^\.+/, '')
    .trim();
  return cutText(tidy || 'blob.bin', MAX_NAME_LENGTH);
}

/** Throws on a type that no envelope can keep. */
export function envelopeMediaType(given: string): string {
  const type = (given || 'application/octet-stream').toLowerCase();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (type.length > MAX_TYPE_LENGTH || /[\0-\x1f\x7f]/.test(type)) {
    throw new Error('The encrypted file has an invalid media type.');
  }
  return type;
}
