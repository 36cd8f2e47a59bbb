import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';

/** One text for one value, on every device. Throws for what JSON has no text for. */
export function canonicalJson(value: unknown): string {
  if (value === null || value === undefined) return 'null';
  if (typeof value === 'number' || typeof value === 'boolean') return JSON.stringify(value);
  if (typeof value === 'string') return textOf(value);
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (typeof value !== 'object') throw new Error(`canonicalJson: unsupported value type ${typeof value}`);
  const members = Object.entries(value).sort(([a], [b]) => compareByCodePoint(a, b));
  return `{${members.map(([key, member]) => `${textOf(key)}:${canonicalJson(member)}`).join(',')}}`;
}

export const canonicalDigest = (value: unknown): string => toHex(sha256(canonicalJson(value)));

/** Half an emoji never arrives as it was written, so everybody else would have another digest than its writer. */
function textOf(text: string): string {
  if (!text.isWellFormed()) throw new Error('canonicalJson: text that is cut in the middle of a character');
  return JSON.stringify(text);
}

/**
 * Plain comparison goes by 16-bit units, where emoji come before the last characters of one unit. A board has tens of thousands of keys:
 * texts are not taken apart for this.
 */
function compareByCodePoint(a: string, b: string): number {
  const shorter = Math.min(a.length, b.length);
  for (let at = 0; at < shorter; at++) {
    const [left, right] = [a.charCodeAt(at), b.charCodeAt(at)];
    if (left !== right) return rank(left) - rank(right);
  }
  return a.length - b.length;
}

const rank = (unit: number) => (unit >= 0xd800 && unit <= 0xdfff ? unit + 0x10000 : unit);
