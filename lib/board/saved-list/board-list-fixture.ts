import { toBase64url } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { deriveRoom } from '../../room/room-keys.ts';
import type { BoardList, SavedBoard } from './board-list.ts';

const AUTHORITY_KEY = new Uint8Array(32).fill(3);
export const AUTHORITY_KEY_TEXT = toBase64url(AUTHORITY_KEY);

type Changes = Partial<SavedBoard> & {
  readonly epoch?: number;
  readonly keys?: Partial<Pick<SavedBoard['membership'], 'authorityKey' | 'invitation'>>;
};

/** The board with this number. Its events are named by their epoch. */
export function savedBoard(number: number, { epoch = 0, keys, ...changes }: Changes = {}): SavedBoard {
  const first = new Uint8Array(32).fill(number);
  const secret = epoch === 0 ? first : new Uint8Array(32).fill(100 + epoch);
  const authority = publicKeyOf(AUTHORITY_KEY);
  const current = { epoch, secret: toBase64url(secret) };
  return {
    boardId: `0b6e1f0a-3c5d-4e7f-8a9b-${String(number).padStart(12, '0')}`,
    created: 1_767_225_600,
    winningRekeyId: epoch === 0 ? null : String(epoch).padStart(64, '0'),
    ...changes,
    membership: { v: 1, roomId: deriveRoom(first).roomId, authority, current, ...keys },
  };
}

export const listOf = (...boards: readonly SavedBoard[]): BoardList => ({ v: 1, boards, labels: [] });
