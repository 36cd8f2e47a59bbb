import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';

/** Writes a value as JSON text that is the same on every device. Throws for a value that JSON has no text for. */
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

/** Text that was cut in the middle of an emoji changes on its way: other devices would get another digest than the writer's. */
function textOf(text: string): string {
  if (!text.isWellFormed()) throw new Error('canonicalJson: text that is cut in the middle of a character');
  return JSON.stringify(text);
}

/**
 * Compares by code points. Plain comparison goes by 16-bit units, where emoji come before the last characters of one unit. Texts are not
 * taken apart for this: a board has tens of thousands of keys.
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
