import { fromBinary, toBase64 } from '../crypto/bytes.ts';

/** Null for any text but the one canonical form of its bytes. */
export function fromBase64(text: string): Uint8Array | null {
  try {
    const bytes = fromBinary(atob(text));
    return toBase64(bytes) === text ? bytes : null;
  } catch {
    return null;
  }
}
