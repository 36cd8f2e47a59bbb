import type * as Y from 'yjs';
import { openBoardDocument } from '../lib/board/document/board-document.ts';
import { addColumn } from '../lib/board/document/columns.ts';
import { runBoardCommand } from '../lib/board/document/run-command.ts';
import { prepareSnapshotEnvelope } from '../lib/board/snapshot/blob.ts';
import { readSnapshotOffThread } from '../lib/board/snapshot/read-off-thread.ts';
import type { SnapshotReadNeeds } from '../lib/board/snapshot/read-snapshot.ts';
import { createAuthor, inputFor, RELAY, stateOf, storedOn } from '../lib/board/snapshot/snapshot-fixture.ts';
import { BOARD } from '../lib/board/wire/wire-fixture.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { type Reading, timeReading } from './timed-reading.ts';

const AUTHOR = 'a'.repeat(64);
const TEXT = 'Some words that somebody wrote on this card, as people do. ';

/** As a board is after so many edits by some people. */
function createBoard(edits: number): Y.Doc {
  const board = openBoardDocument(systemClock);
  const column = addColumn(board, 'To do');
  const cards: string[] = [];
  for (let index = 0; index < edits; index++) {
    // each device writes under an id of its own
    board.doc.clientID = 1_000_000_007 * (1 + (index % 12));
    const id = cards[(index * 7919) % cards.length] ?? '';
    const title = `Card ${index}`;
    if (index % 10 === 0) {
      cards.push(runBoardCommand(board, { type: 'createRecord', input: { status: column, title } }) as string);
    } else if (index % 3 === 0) runBoardCommand(board, { type: 'updateRecordFields', id, patch: { title } });
    else if (index % 3 === 1) runBoardCommand(board, { type: 'checklistAdd', recordId: id, text: TEXT });
    else runBoardCommand(board, { type: 'addComment', recordId: id, authorPubkey: AUTHOR, text: TEXT });
  }
  return board.doc;
}

async function setUp(edits: number) {
  const keeper = await createAuthor();
  const board = stateOf(createBoard(edits));
  const { envelope, h, n } = await prepareSnapshotEnvelope(board.state, { boardId: BOARD, epoch: keeper.epoch });
  const event = keeper.sendReference(board, { h, n, srv: ['https://files.example/'] });
  const needs: SnapshotReadNeeds = {
    clock: systemClock,
    stored: storedOn({ [RELAY]: [event] }),
    fetch: async () => new Response(envelope),
  };
  return { state: board.state, input: inputFor(keeper), needs };
}

let prepared: Awaited<ReturnType<typeof setUp>>;

const readers = {
  async quendle() {
    const { status } = await readSnapshotOffThread(prepared.input, prepared.needs);
    if (status !== 'found') throw new Error('No snapshot was found');
  },
  async bare() {
    const worker = new Worker(new URL('./apply-worker.ts', import.meta.url), { type: 'module' });
    await new Promise((resolve, reject) => {
      worker.onmessage = resolve;
      worker.onerror = reject;
      worker.postMessage(prepared.state);
    });
    worker.terminate();
  },
} satisfies Record<string, () => Promise<void>>;

export type SnapshotReader = keyof typeof readers;

const read = (name: SnapshotReader): Promise<Reading> => timeReading(readers[name]);

async function prepare(edits: number): Promise<void> {
  prepared = await setUp(edits);
}

Object.assign(globalThis, { prepare, read });
