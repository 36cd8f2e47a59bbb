import { fillWithChance, fromHex, randomBytes, toHex, wipe } from '../crypto/bytes.ts';
import {
  deriveRecordKey,
  ENVELOPE_RECORD_BYTES,
  type EnvelopeHeader,
  paddedEnvelopeLength,
  writeHeader,
} from './envelope-format.ts';
import { ENVELOPE_MAX_FILE_BYTES, encodeMetadata, envelopeFileName, envelopeMediaType } from './envelope-metadata.ts';

export type FileAbout = { readonly name: string; readonly type: string };

export type SealOptions = {
  /** Lowers the limit for a file; it cannot raise it. */
  readonly maxSourceBytes?: number;
  /** 32 bytes, copied. Drawn by chance when nobody hands one in. */
  readonly key?: Uint8Array;
  /** The next three are for tests, which need the same envelope each time. */
  readonly salt?: Uint8Array;
  readonly noncePrefix?: Uint8Array;
  /** The filling by its place among all that is sealed. */
  readonly padding?: (offset: number) => number;
};

/** What is known about an envelope before the first byte of the file is read. */
export type SealingPlan = {
  /** As the envelope keeps them. */
  readonly about: FileAbout;
  readonly size: number;
  readonly header: EnvelopeHeader;
  /** The file's key in hex. It belongs to the caller. */
  readonly key: string;
  /** To be wiped at the end. */
  readonly recordKey: Uint8Array;
  /** Lays out a record in `memory`, all but the file's own bytes. */
  layOut(index: number, memory: Uint8Array<ArrayBuffer>): RecordLayout;
};

export type RecordLayout = {
  readonly length: number;
  /** Where in the record the file's bytes belong, and from where in the file they come. Empty when start equals end. */
  readonly start: number;
  readonly end: number;
  readonly fileOffset: number;
};

const MEBIBYTE = 1_048_576;

/** Throws when the file or what is said about it does not fit an envelope. */
export function planSealing(size: number, given: FileAbout, options: SealOptions): SealingPlan {
  const limit = Math.min(options.maxSourceBytes ?? ENVELOPE_MAX_FILE_BYTES, ENVELOPE_MAX_FILE_BYTES);
  if (!Number.isSafeInteger(size) || size <= 0) throw new Error('The file is empty.');
  if (size > limit) {
    const mebibytes = Math.floor(limit / MEBIBYTE);
    throw new Error(`The file is larger than ${mebibytes} MiB, which is as much as a room will send.`);
  }
  const about = { name: envelopeFileName(given.name), type: envelopeMediaType(given.type) };
  const prefix = encodeMetadata({ name: about.name, size, type: about.type });
  const fileEnd = prefix.length + size;
  const paddedLength = paddedEnvelopeLength(fileEnd);

  const fileKey = takeBytes(options.key, 32, 'key');
  const salt = takeBytes(options.salt, 32, 'salt');
  const noncePrefix = takeBytes(options.noncePrefix, 8, 'nonce prefix');
  const header = writeHeader(Math.ceil(paddedLength / ENVELOPE_RECORD_BYTES), noncePrefix, salt);
  const key = toHex(fileKey);
  const recordKey = deriveRecordKey(fileKey, header);
  wipe(fileKey);

  return {
    about,
    size,
    header,
    key,
    recordKey,
    layOut(index, memory) {
      const begin = index * ENVELOPE_RECORD_BYTES;
      const length = Math.min(ENVELOPE_RECORD_BYTES, paddedLength - begin);
      const within = (offset: number) => Math.min(Math.max(offset - begin, 0), length);
      const [start, end] = [within(prefix.length), within(fileEnd)];
      memory.set(prefix.subarray(begin, begin + start));
      fillUp(memory.subarray(end, length), begin + end, options.padding);
      return { length, start, end, fileOffset: begin + start - prefix.length };
    },
  };
}

function takeBytes(given: Uint8Array | undefined, length: number, what: string): Uint8Array {
  if (given && given.length !== length) throw new Error(`The ${what} must be ${length} bytes.`);
  return given ? new Uint8Array(given) : randomBytes(length);
}

function fillUp(rest: Uint8Array<ArrayBuffer>, offset: number, padding?: (offset: number) => number): void {
  if (!padding) fillWithChance(rest);
  else for (let at = 0; at < rest.length; at++) rest[at] = padding(offset + at);
}

/** The key of a file in hex, as messages carry it, for opening it. */
export function readFileKey(key: string): Uint8Array {
  if (!/^[0-9a-f]{64}$/.test(key)) throw new Error('The recovery key is not a Pellowick key.');
  return fromHex(key);
}
