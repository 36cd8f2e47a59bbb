import { prepareSnapshotEnvelope } from '../lib/board/snapshot/blob.ts';
import { readSnapshotOffThread } from '../lib/board/snapshot/read-off-thread.ts';
import type { SnapshotReadNeeds } from '../lib/board/snapshot/read-snapshot.ts';
import { createAuthor, inputFor, RELAY, stateOf, storedOn } from '../lib/board/snapshot/snapshot-fixture.ts';
import { BOARD } from '../lib/board/wire/wire-fixture.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { createLargeBoard } from './large-board.ts';
import { type Reading, timeReading } from './timed-reading.ts';

async function setUp(edits: number) {
  const keeper = await createAuthor();
  const board = stateOf(createLargeBoard(edits));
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
