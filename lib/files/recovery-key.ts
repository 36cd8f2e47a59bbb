import { fromBase64url, toHex, wipe } from '../crypto/bytes.ts';

const SHORT_FORM = /^pwk1_([A-Za-z0-9_-]{43})$/;

/** The key of a file as a person types or pastes it: 64 hex digits, or the shorter form. Gives lower-case hex. */
export function normaliseRecoveryKey(text: string): string {
  const key = text.trim();
  if (/^[0-9a-f]{64}$/i.test(key)) return key.toLowerCase();
  const short = SHORT_FORM.exec(key)?.[1];
  if (!short) throw new Error('The recovery key is not a Pellowick key.');
  let bytes: Uint8Array;
  try {
    bytes = fromBase64url(short);
  } catch {
    // 43 characters always hold 256 bits; only the two spare ones can be wrong
    throw new Error('The recovery key is not canonical base64url.');
  }
  const hex = toHex(bytes);
  wipe(bytes);
  return hex;
}
