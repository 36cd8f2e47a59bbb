import {
  type BundledFile,
  FILE_BUNDLE_MAX_BYTES,
  type FileBundle,
  isFileBundle,
  parseFileBundle,
} from '../../../lib/board/portable/bundle.ts';
import { PORTABLE_EXPORT_MAX_BYTES, parsePortableBoardExport } from '../../../lib/board/portable/format.ts';
import { type ConvertedBoard, convertTrelloBoard } from '../../../lib/board/portable/trello.ts';
import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';

/** What was read from a file, and what lay in the files on its cards. */
export type ReadBoard = ConvertedBoard & { readonly files: readonly BundledFile[] };

const FAR_TOO_LARGE = 'Choose a file of 40 MiB or less.';
const TOO_LARGE = 'This file is larger than 10 MB. A board can’t be imported from it.';
const NO_BOARD = 'There is no board in this file. Choose one that was exported here, or from Trello as JSON.';

const WHY_MISSING: Readonly<Record<FileBundle['missing'][number]['reason'], string>> = {
  unavailable: 'it could not be read then',
  'file-size-limit': 'it is empty or too large',
  'file-count-limit': 'there were too many files',
  'total-size-limit': 'the files were too large together',
};

/** Reads an exported board, whichever program wrote it. Throws the sentence for the person. */
export async function readBoardFile(file: Blob): Promise<ReadBoard> {
  if (file.size > FILE_BUNDLE_MAX_BYTES) throw new Error(FAR_TOO_LARGE);
  const text = await file.text();
  const whole = parseJson(text);
  if (!isRecord(whole)) throw new Error(NO_BOARD);
  if (isFileBundle(whole)) return readBundle(parseFileBundle(text));
  if (file.size > PORTABLE_EXPORT_MAX_BYTES) throw new Error(TOO_LARGE);
  if (whole.format === 'plosket-board-export') {
    return { source: parsePortableBoardExport(text), warnings: [], files: [] };
  }
  if (!Array.isArray(whole.lists) || !Array.isArray(whole.cards)) throw new Error(NO_BOARD);
  return { ...convertTrelloBoard(text), files: [] };
}

function readBundle({ source, files, missing }: FileBundle): ReadBoard {
  const nameOf = (cardId: string, fileId: string) =>
    source.cards.find(({ id }) => id === cardId)?.files.find(({ id }) => id === fileId)?.name ?? fileId;
  const warnings = missing.map(
    ({ cardId, fileId, reason }) => `File ${nameOf(cardId, fileId)} was not backed up: ${WHY_MISSING[reason]}.`,
  );
  return { source, warnings, files };
}
