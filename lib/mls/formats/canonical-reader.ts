import { fromUtf8 } from '../../crypto/bytes.ts';

export type FormatFault =
  | 'Malformed'
  | 'NonCanonical'
  | 'TooLarge'
  | 'UnsupportedVersion'
  | 'BadLeafIdentity'
  | 'BadDeviceKey'
  | 'BindingExpired'
  | 'BindingOutlivesCredential'
  | 'CredentialMalformed'
  | 'CredentialSignatureInvalid'
  | 'CredentialNotPersonScoped'
  | 'CredentialWrongIdentity'
  | 'CredentialWrongDevice'
  | 'CredentialExpired'
  | 'CredentialNotYetValid'
  | 'CredentialLifetimeTooLong'
  | 'CredentialRevoked';

/** A record of a private group that cannot be read, or must not be trusted. */
export class FormatError extends Error {
  override readonly name = 'FormatError';

  constructor(readonly code: FormatFault) {
    super(code);
  }
}

/** CBOR's major types. The others are in none of these records. */
const MAJOR = { UINT: 0, BYTES: 2, TEXT: 3, ARRAY: 4, MAP: 5 } as const;

/** The smallest number that needs so many bytes. */
const LEAST = { 1: 24, 2: 2 ** 8, 4: 2 ** 16, 8: 2 ** 32 } as const;

/** What a text may hold of the characters below a space: those that JSON has letters for. */
const CONTROL = [8, 9, 10, 12, 13];

/**
 * Reads CBOR (RFC 8949) that has a single form for each value. So two people who read the same fields have the same bytes, and
 * what was signed cannot be written in another way. Throws a `FormatError` for anything else.
 */
export class CanonicalReader {
  #at = 0;
  readonly #bytes: Uint8Array;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  /** Reads a whole number. One beyond 2^53 is not exact. */
  uint(): number {
    return this.#head(MAJOR.UINT);
  }

  /** Whole seconds. */
  time(): number {
    const seconds = this.uint();
    if (!Number.isSafeInteger(seconds)) throw new FormatError('Malformed');
    return seconds;
  }

  /** Exactly so many. */
  bytes(length: number): Uint8Array {
    const bytes = this.#take(this.#head(MAJOR.BYTES));
    if (bytes.length !== length) throw new FormatError('Malformed');
    return bytes;
  }

  bytesUpTo(most: number): Uint8Array {
    return this.#take(this.#length(MAJOR.BYTES, most));
  }

  text(mostBytes: number): string {
    const bytes = this.#take(this.#length(MAJOR.TEXT, mostBytes));
    if (bytes.some((byte) => byte < 32 && !CONTROL.includes(byte))) throw new FormatError('Malformed');
    try {
      return fromUtf8(bytes);
    } catch {
      throw new FormatError('Malformed');
    }
  }

  array<T>(most: number, readItem: () => T): T[] {
    return Array.from({ length: this.#length(MAJOR.ARRAY, most) }, readItem);
  }

  /** Gives which of these sizes it has. Its fields follow, each with its number. */
  map(...sizes: readonly number[]): number {
    const size = this.#head(MAJOR.MAP);
    if (!sizes.includes(size)) throw new FormatError('NonCanonical');
    return size;
  }

  /** The field with this number must come next. */
  field(number: number): this {
    if (this.uint() !== number) throw new FormatError('NonCanonical');
    return this;
  }

  end(): void {
    if (this.#at !== this.#bytes.length) throw new FormatError('NonCanonical');
  }

  #length(major: number, most: number): number {
    const length = this.#head(major);
    if (length > most) throw new FormatError('TooLarge');
    return length;
  }

  /** The number with which each value begins: it is the value, or says how long that is. */
  #head(major: number): number {
    const [first = 0] = this.#take(1);
    if (first >> 5 !== major) throw new FormatError('NonCanonical');
    const short = first & 31;
    if (short < 24) return short;
    if (short > 27) throw new FormatError('NonCanonical');
    const length = (2 ** (short - 24)) as keyof typeof LEAST;
    const number = this.#take(length).reduce((value, byte) => value * 256 + byte, 0);
    if (number < LEAST[length]) throw new FormatError('NonCanonical');
    return number;
  }

  #take(length: number): Uint8Array {
    const bytes = this.#bytes.subarray(this.#at, this.#at + length);
    if (bytes.length !== length) throw new FormatError('Malformed');
    this.#at += length;
    return bytes;
  }
}
