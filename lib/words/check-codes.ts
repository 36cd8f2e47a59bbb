import { concatBytes, utf8 } from '../crypto/bytes.ts';
import { hmacSha256 } from '../crypto/hash.ts';
import { PASSWORD_WORD_LIST } from './word-list.ts';

/** Short words that two people read to each other, to learn whether they have the same secret. */

const LIST = PASSWORD_WORD_LIST.split('\n');
/** Nobody asks for more than the first code of a secret. */
const COUNTER = new Uint8Array(4);

/** One word for every two bytes. */
export function wordsCode(bytes: Uint8Array, count: number): string {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return Array.from({ length: count }, (_, index) => LIST[view.getUint16(index * 2) % LIST.length]).join(' ');
}

/** What each of two sides says. `purpose` keeps the words of one kind of check from serving in another. */
export const deriveRolePair = (
  secret: Uint8Array,
  purpose: string,
  roles: readonly [string, string],
  count: number,
): ReadonlyMap<string, string> =>
  new Map(
    roles.map((role) => {
      const context = utf8(['pair', purpose, role].join('\0'));
      return [role, wordsCode(hmacSha256(secret, concatBytes(context, COUNTER)), count)];
    }),
  );
