/*
 * Keeps, in the persona's vault, the list of session ids already used, so that each can be taken
 * once. A new id is checked against the whole list, which is then written back through the
 * caller's transaction. A damaged list raises an error instead of counting as empty, since an
 * empty one would let old ids in again.
 */
import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { fromUtf8, toHex, utf8 } from '../../crypto/bytes.ts';
import { InvalidVaultError, type PersonaTransaction, type PersonaView } from '../custody/types.ts';
import { areDistinct, listOf } from '../formats/shape.ts';

/** Every session that a person ever had here. One that has gone may never come back: it would use its keys a second time. */

const HISTORY_ID = toHex(utf8('mls-session-ids'));
const MOST_SESSIONS = 1024;
const isIdList = listOf(MOST_SESSIONS, isHexKey);

export async function noteNewSession(turn: PersonaTransaction, id: string): Promise<void> {
  const ids = await readSessionHistory(turn);
  if (ids.includes(id)) throw new Error('MLS session id has already been used');
  // The 1024th id still fits and the next is refused. Dropping old ids to make room would let them
  // be used again.
  if (ids.length >= MOST_SESSIONS) throw new Error('MLS session history is full');
  await turn.putVault(HISTORY_ID, utf8(JSON.stringify({ version: 1, ids: [...ids, id] })));
}

async function readSessionHistory(view: PersonaView): Promise<readonly string[]> {
  const bytes = await view.readVault(HISTORY_ID);
  if (!bytes) return [];
  const ids = readIds(bytes);
  if (!ids) throw new InvalidVaultError('Invalid MLS session history');
  return ids;
}

function readIds(bytes: Uint8Array): readonly string[] | null {
  try {
    const value: unknown = JSON.parse(fromUtf8(bytes));
    if (!isRecord(value) || !hasExactly(value, ['version', 'ids']) || value.version !== 1) return null;
    return isIdList(value.ids) && areDistinct(value.ids as string[]) ? (value.ids as string[]) : null;
  } catch {
    return null;
  }
}
