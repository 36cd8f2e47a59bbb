import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import type { Lock } from '../../flow/lock.ts';
import type { BoardDocument } from '../document/board-document.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { AlsoWritten, BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { fillBoard } from './fill-board.ts';
import { parsePortableBoardExport } from './format.ts';
import {
  commitImport,
  digestOfFiles,
  type ImportChoice,
  importId,
  importLock,
  readAssignees,
  stageImport,
} from './import-request.ts';
import { storeImportedFiles } from './imported-files.ts';

/** A board that is still to be made. */
export type ImportedBoard = {
  readonly boardId: string;
  readonly name: string;
  /** Writes what is on it, in steps. Each is small enough to be sent by itself. */
  fill(board: BoardDocument): void;
  /** Kept together with the board, or neither is. */
  readonly also: AlsoWritten;
};

export type ImportNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly lock: Lock;
  createBoard(attempt: Attempt, board: ImportedBoard): Promise<unknown>;
};

/**
 * Makes a private board of an exported one, and gives its id. Nobody else is invited. After an interruption, the same choice goes on where
 * the import was; once the board is here, it leads to that.
 */
export async function importPortableBoard(
  attempt: Attempt,
  chosen: ImportChoice,
  { person, database, lock, createBoard }: ImportNeeds,
): Promise<string> {
  const source = parsePortableBoardExport(JSON.stringify(chosen.source));
  const assignedToMe = readAssignees(chosen.assignedToMe, source);
  if (!assignedToMe) throw new Error('Unknown imported assignee');
  const { secretKey, pubkey: device } = await attempt.step(() => loadLocalIdentity(database, 'device'));
  wipe(secretKey);
  const scope = { person: person.pubkey, device };
  const { files = [] } = chosen;
  const terms = { source, assignedToMe, ...(files.length > 0 && { bundleDigest: digestOfFiles(files) }) };

  async function run(): Promise<string> {
    const stage = () => database.write(['device'], (rows) => stageImport(rows.device, scope, terms));
    const request = await attempt.step(stage);
    const { boardId, phase } = request;
    if (phase === 'committed') return boardId;
    await storeImportedFiles(attempt, database, request, files);
    const board: ImportedBoard = {
      boardId,
      name: source.board.name,
      fill: (document) => fillBoard(document, request),
      also: { stores: ['device'], write: ({ device: rows }) => commitImport(rows, request) },
    };
    await attempt.step(createBoard(attempt, board));
    return boardId;
  }
  return attempt.step(lock(importLock(importId(scope, terms)), run));
}
