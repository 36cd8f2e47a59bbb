import type { AesGcm } from '../../crypto/aes-gcm.ts';
import { concatBytes, toHex } from '../../crypto/bytes.ts';

/**
 * One encoded frame of sound or pictures, sealed so that a forwarder can pass it on without seeing its contents:
 *
 *     the first bytes, unencrypted | the rest, sealed, with its tag | nonce | the number of unencrypted bytes
 */

type Bytes = Uint8Array<ArrayBuffer>;

const TAG_BYTES = 16;
const NONCE_BYTES = 12;
const SALT_BYTES = 8;
export const SHORTEST_FRAME = TAG_BYTES + NONCE_BYTES + 1;
const MOST_FRAMES = 2 ** 32;

/** Each nonce is used for one frame of one key. */
export function frameIv(salt: Uint8Array, counter: number): Bytes {
  if (counter >= MOST_FRAMES) throw new Error('frame counter exhausted; rekey rather than wrap');
  const nonce = new Uint8Array(NONCE_BYTES);
  nonce.set(salt.subarray(0, SALT_BYTES));
  new DataView(nonce.buffer).setUint32(SALT_BYTES, counter);
  return nonce;
}

export async function sealMediaFrame(frame: Bytes, aes: AesGcm, nonce: Bytes, inClear: number): Promise<Bytes> {
  const prefix = frame.slice(0, inClear);
  const sealed = await aes.seal(frame.slice(inClear), nonce, prefix);
  return concatBytes(prefix, sealed, nonce, new Uint8Array([inClear]));
}

/** Identifies a frame among all frames of a device: the sealer's salt, and the frame's number. */
export function readFrameIv(sealed: Bytes): { readonly salt: string; readonly counter: number } {
  const nonce = sealed.subarray(-NONCE_BYTES - 1, -1);
  const { buffer, byteOffset } = nonce;
  return {
    salt: toHex(nonce.subarray(0, SALT_BYTES)),
    counter: new DataView(buffer, byteOffset).getUint32(SALT_BYTES),
  };
}

/** Null for a frame that was not sealed with this key. */
export async function openMediaFrame(sealed: Bytes, aes: AesGcm): Promise<Bytes | null> {
  const end = sealed.length - NONCE_BYTES - 1;
  const inClear = sealed.at(-1) ?? 0;
  if (sealed.length < SHORTEST_FRAME || inClear > end - TAG_BYTES) return null;
  const prefix = sealed.slice(0, inClear);
  try {
    return concatBytes(prefix, await aes.open(sealed.slice(inClear, end), sealed.slice(end, -1), prefix));
  } catch {
    return null;
  }
}

/**
 * The number of bytes that forwarders have to read, to see whether a picture can be shown alone. Null for a codec that cannot
 * be protected.
 */
export function codecPrefixLength(mimeType: string, isKeyFrame: boolean): number | null {
  const codec = mimeType.slice(mimeType.lastIndexOf('/') + 1).toLowerCase();
  if (codec === 'vp8') return isKeyFrame ? 10 : 3;
  return codec === 'vp9' || codec === 'opus' ? 1 : null;
}
