import { fromBinary, toBase64 } from '../crypto/bytes.ts';

/** Null for anything but the one text that stands for these bytes. */
export function fromBase64(text: string): Uint8Array | null {
  try {
    const bytes = fromBinary(atob(text));
    return toBase64(bytes) === text ? bytes : null;
  } catch {
    return null;
  }
}
