/*
 * Saves a board as a JSON file and reads such a file back in. Reading narrows step by step, from
 * size to JSON to the `format` field to the shape of a Trello export, and then hands the text to
 * the parser that fits.
 */
import { PORTABLE_EXPORT_MAX_BYTES, parsePortableBoardExport } from '../../../lib/board/portable/format.ts';
import { type ConvertedBoard, convertTrelloBoard } from '../../../lib/board/portable/trello.ts';
import { writePortableBoardExport } from '../../../lib/board/portable/write.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { isRecord } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { saveFile } from '../../../lib/ui/save-file.ts';

const TOO_LARGE = 'This file is larger than 10 MB. A board can’t be imported from it.';
const NO_BOARD = 'There is no board in this file. Choose one that was exported here, or from Trello as JSON.';
const WITH_FILES = 'This file also holds the files of its cards. This version of Quendle can’t import these yet.';

/** Saves what is written on a board as a file that anybody can read. */
export function exportBoard(document: Document, view: BoardView, clock: Pick<Clock, 'nowMs'>): void {
  const written = JSON.stringify(writePortableBoardExport(view, clock.nowMs()));
  // Each run of characters other than letters, numbers, space, underscore and hyphen becomes one
  // space: “plan/ideas?” is saved as “plan ideas.json”. A name with nothing left, such as “???”,
  // becomes “Board”.
  const name = view.name.replace(/[^\p{L}\p{N} _-]+/gu, ' ').trim() || 'Board';
  saveFile(document, new Blob([written]), `${name}.json`);
}

/** Reads an exported board, whichever program wrote it. Throws the sentence for the person. */
export async function readBoardFile(file: Blob): Promise<ConvertedBoard> {
  // Comes before text(), so that a file over the limit is not read into memory.
  if (file.size > PORTABLE_EXPORT_MAX_BYTES) throw new Error(TOO_LARGE);
  const text = await file.text();
  const whole = parseJson(text);
  if (!isRecord(whole)) throw new Error(NO_BOARD);
  if (whole.format === 'plosket-file-bundle') throw new Error(WITH_FILES);
  if (whole.format === 'plosket-board-export') return { source: parsePortableBoardExport(text), warnings: [] };
  // Trello's file is told by its shape, after both known formats are ruled out.
  if (!Array.isArray(whole.lists) || !Array.isArray(whole.cards)) throw new Error(NO_BOARD);
  return convertTrelloBoard(text);
}
