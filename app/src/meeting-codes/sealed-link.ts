import { isRecord } from '../../../lib/check.ts';
import { fromBase64url, fromUtf8, randomBytes, toBase64url, utf8 } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { normalisePasswordWords } from '../../../lib/words/password-words.ts';

/** A room's link that four words open. The bytes stand there as base64url. */
export type SealedMeetingLink = {
  readonly v: 1;
  readonly salt: string;
  readonly nonce: string;
  readonly ciphertext: string;
};

/** Thrown also for a wrong code or a damaged envelope, so that a guesser does not learn which it was. */
export class WrongPasswordError extends Error {
  override readonly name = 'WrongPasswordError';

  constructor() {
    super('Those words do not match. Check them and try again.');
  }
}

/** A person who has the envelope can try words as fast as their computer does this. */
const ROUNDS = 600_000;
const SALT_BYTES = 16;
const NONCE_BYTES = 12;
const FEWEST_BYTES = 17;
const MOST_BYTES = 6144;

export type SealedCode = {
  readonly envelope: SealedMeetingLink;
  readonly code: string;
  /** The end with which it was sealed. */
  readonly expires: Seconds;
};

type LinkToSeal = Omit<SealedCode, 'envelope'> & {
  readonly link: string;
  readonly words: string;
  /** The salt. Random where none is given. */
  readonly salt?: Bytes;
  readonly nonce?: Bytes;
};

export async function sealMeetingLink({
  link,
  words,
  code,
  expires,
  salt = new Uint8Array(randomBytes(SALT_BYTES)),
  nonce = new Uint8Array(randomBytes(NONCE_BYTES)),
}: LinkToSeal): Promise<SealedMeetingLink> {
  const key = await keyOf(words, salt);
  const plain = utf8(JSON.stringify({ v: 1, link }));
  const ciphertext = new Uint8Array(await crypto.subtle.encrypt(sealOf(nonce, code, expires), key, plain));
  if (ciphertext.length > MOST_BYTES) throw new Error('link too long to seal');
  return { v: 1, salt: toBase64url(salt), nonce: toBase64url(nonce), ciphertext: toBase64url(ciphertext) };
}

export async function openSealedMeetingLink({ envelope, code, expires }: SealedCode, typed: string): Promise<string> {
  const words = normalisePasswordWords(typed);
  const sealed = readEnvelope(envelope);
  if (!words || !sealed) throw new WrongPasswordError();
  const { salt, nonce, ciphertext } = sealed;
  try {
    const key = await keyOf(words, salt);
    const plain = await crypto.subtle.decrypt(sealOf(nonce, code, expires), key, ciphertext);
    const opened = parseJson(fromUtf8(new Uint8Array(plain)));
    if (isRecord(opened) && opened.v === 1 && typeof opened.link === 'string') return opened.link;
  } catch {
    // the engine does not say why either
  }
  throw new WrongPasswordError();
}

async function keyOf(words: string, salt: Bytes): Promise<CryptoKey> {
  const password = await crypto.subtle.importKey('raw', utf8(words), 'PBKDF2', false, ['deriveKey']);
  const rounds = { name: 'PBKDF2', hash: 'SHA-256', iterations: ROUNDS, salt };
  const wanted = { name: 'AES-GCM', length: 256 };
  return crypto.subtle.deriveKey(rounds, password, wanted, false, ['encrypt', 'decrypt']);
}

/** It opens for the code and the end for which it was made, and for no other. */
const sealOf = (nonce: Bytes, code: string, expires: Seconds) => ({
  name: 'AES-GCM',
  iv: nonce,
  additionalData: utf8(`quendle-meeting-code/v1:${code}:${expires}`),
});

type Bytes = Uint8Array<ArrayBuffer>;

function readEnvelope(value: unknown): { salt: Bytes; nonce: Bytes; ciphertext: Bytes } | null {
  if (!isRecord(value) || value.v !== 1) return null;
  const [salt, nonce, ciphertext] = [value.salt, value.nonce, value.ciphertext].map(readBytes);
  if (salt?.length !== SALT_BYTES || nonce?.length !== NONCE_BYTES || !ciphertext) return null;
  return ciphertext.length >= FEWEST_BYTES && ciphertext.length <= MOST_BYTES ? { salt, nonce, ciphertext } : null;
}

/** Only as a writer would have written it. */
function readBytes(text: unknown): Bytes | null {
  try {
    const bytes = new Uint8Array(fromBase64url(text as string));
    return toBase64url(bytes) === text ? bytes : null;
  } catch {
    return null;
  }
}
