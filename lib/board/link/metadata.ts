import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import type { AppObject } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { isBoardId } from '../encoding/scope.ts';

/** What an invitation to a board says beside the key that it gives. Dates are whole seconds. */
export type InvitationMetadata = {
  readonly boardId: string;
  /** When the board was made. */
  readonly created: number;
  /** Null in a board's first epoch. */
  readonly checkpoint: EpochCheckpoint | null;
};

/** The rekey that began the epoch of the invitation. From it on, a newcomer follows the board. */
export type EpochCheckpoint = { readonly winningRekeyId: string; readonly rekeyCreatedAt: number };

const BOARD_FIELDS = ['boardId', 'created'];
const CHECKPOINT_FIELDS = ['winningRekeyId', 'rekeyCreatedAt'];

const NO_BOARD = 'Invitation does not identify a valid Plosket board';
const NO_CHECKPOINT = 'Invitation has an invalid or future epoch checkpoint';

export const buildInvitationMetadata = ({ boardId, created, checkpoint }: InvitationMetadata): AppObject => ({
  boardId,
  created,
  ...(checkpoint && {
    winningRekeyId: checkpoint.winningRekeyId,
    rekeyCreatedAt: checkpoint.rekeyCreatedAt,
  }),
});

/** Throws the sentence for the person when the invitation leads to no board. */
export function parseInvitationMetadata(app: unknown, epoch: number, now: number): InvitationMetadata {
  const isPast = (date: unknown): date is number => isWholeNumber(date) && date >= 0 && !isAhead(date, now);
  const fields = epoch === 0 ? BOARD_FIELDS : [...BOARD_FIELDS, ...CHECKPOINT_FIELDS];
  if (!isRecord(app) || !hasExactly(app, fields)) throw new Error(NO_BOARD);
  const { boardId, created, winningRekeyId, rekeyCreatedAt } = app;
  if (!isBoardId(boardId) || !isPast(created)) throw new Error(NO_BOARD);
  if (epoch === 0) return { boardId, created, checkpoint: null };
  if (!isHexKey(winningRekeyId) || !isPast(rekeyCreatedAt)) throw new Error(NO_CHECKPOINT);
  return { boardId, created, checkpoint: { winningRekeyId, rekeyCreatedAt } };
}
