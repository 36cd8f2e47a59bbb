import { createListeners } from '../../flow/listeners.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import type { DeviceRows } from '../store/rows.ts';
import { type FileOwner, type UploadProgress, uploadsOf, type WaitingFile, writeWaitingFile } from './entry.ts';
import { makeRoom } from './quota.ts';
import { deleteWaitingFile, findWaitingFile, noteProgress, readWaitingFiles } from './waiting-rows.ts';

/** The files of one person on a board that servers are still to get. They outlast the program. */
export type UploadJournal = {
  /** As they are stored, the oldest first. */
  readonly files: readonly WaitingFile[];
  onChange(listener: () => void): () => void;
  load(): Promise<void>;
  /** Throws when too much is waiting already. */
  retain(file: Omit<WaitingFile, keyof UploadProgress>): Promise<void>;
  /** Does nothing when the file waits no more. */
  change(id: string, next: (file: WaitingFile) => UploadProgress): Promise<void>;
  /** The file is on its servers, or nobody wants it there. */
  release(id: string): Promise<void>;
};

export function createUploadJournal(session: BoardSession, person: string): UploadJournal {
  const owner: FileOwner = { person, boardId: session.boardId };
  const listeners = createListeners('files on cards');
  let files: readonly WaitingFile[] = [];

  async function run(step: (rows: DeviceRows) => Promise<void>, mayHaveEnded = true): Promise<void> {
    const work = async ({ rows }: BoardTurn) => {
      await step(rows.device);
      return [...(await readWaitingFiles(rows.device, uploadsOf(owner))).values()].sort(byAge);
    };
    files = await session.turn(['device'], work, { mayHaveEnded });
    listeners.tell();
  }

  return {
    get files() {
      return files;
    },
    onChange: listeners.add,
    load: () => run(async () => {}),
    retain: (file) =>
      run(async (rows) => {
        if (await rows.get(uploadsOf(owner) + file.id)) throw new Error('Attachment upload id already retained');
        await makeRoom(rows, file.envelope.size);
        await rows.put(writeWaitingFile(owner, file));
      }, false),
    change: (id, next) =>
      run(async (rows) => {
        const file = await findWaitingFile(rows, owner, id);
        if (file) await noteProgress(rows, owner, id, next(file));
      }),
    release: (id) => run((rows) => deleteWaitingFile(rows, uploadsOf(owner) + id)),
  };
}

const byAge = (a: WaitingFile, b: WaitingFile) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);
