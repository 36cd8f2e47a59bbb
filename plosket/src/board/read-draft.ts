/*
 * Turns a kept value of unknown shape into a draft, or refuses it as a whole.
 */
import { isRecord } from '../../../lib/check.ts';
import type { PlacedDraft } from './drafts.ts';

const isTextOrNone = (value: unknown): value is string | undefined => value === undefined || typeof value === 'string';

/** Reads a draft of this board as it was kept. Null for anything else. */
export function readDraft(value: unknown, board: string): PlacedDraft | null {
  if (!isRecord(value)) return null;
  const { boardId, cardId, columnId, field, base, typed } = value;
  if (boardId !== board || !isTextOrNone(cardId) || !isTextOrNone(columnId)) return null;
  if (typeof field !== 'string' || typeof base !== 'string' || typeof typed !== 'string') return null;
  // Copied name by name, so that other properties of the kept value are dropped. An id that is
  // missing stays missing, and is not set to undefined.
  return {
    boardId,
    ...(cardId !== undefined && { cardId }),
    ...(columnId !== undefined && { columnId }),
    field,
    base,
    typed,
  };
}
