/*
 * Gives hashes, authentication codes and derived keys of 32 bytes each, all computed synchronously
 * by the noble package. Where text is accepted, bytesOf first turns it into bytes.
 */
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 as hash } from '@noble/hashes/sha2.js';
import { sha3_256 } from '@noble/hashes/sha3.js';
import { utf8 } from './bytes.ts';

export const sha256 = (message: Uint8Array | string): Uint8Array => hash(bytesOf(message));

export const sha3 = (message: Uint8Array): Uint8Array => sha3_256(message);

export const hmacSha256 = (key: Uint8Array, message: Uint8Array | string): Uint8Array =>
  hmac(hash, key, bytesOf(message));

/** Derives 32 bytes. Without a salt, zeros are used (RFC 5869). */
export const hkdfSha256 = (secret: Uint8Array, info: Uint8Array | string, salt?: Uint8Array): Uint8Array =>
  hkdf(hash, secret, salt, bytesOf(info), 32);

/**
 * Text counts as its UTF-8 bytes, so 'a' and the single byte 97 hash alike.
 */
const bytesOf = (message: Uint8Array | string) => (typeof message === 'string' ? utf8(message) : message);
