import { createListeners } from '../../flow/listeners.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import type { DeviceRows } from '../store/rows.ts';
import { deleteLoosePieces, storePieces } from '../waiting-files/pieces.ts';
import {
  type FileOwner,
  type UploadProgress,
  uploadsOf,
  type WaitingFile,
  writeWaitingFile,
} from '../waiting-files/waiting-file.ts';
import { deleteWaitingFile, findWaitingFile, noteProgress, readWaitingFiles } from '../waiting-files/waiting-rows.ts';
import { makeRoom } from './quota.ts';

/** Before it has come anywhere. */
type NewFile = Omit<WaitingFile, keyof UploadProgress>;

/** Gives a file once it is sealed. The beginning of a large one can be handed over before: the disk takes as long as the sealing. */
type Seal = (keepPiece: (piece: Blob) => void) => Promise<NewFile>;

/** The files of one person on a board that servers are still to get. They outlast the program. */
export type UploadJournal = {
  /** The files as they are stored, the oldest first. */
  readonly files: readonly WaitingFile[];
  onChange(listener: () => void): () => void;
  /** Reads the files, and deletes the remains of those that were being stored when the program ended. */
  load(): Promise<void>;
  /** Throws when too much is waiting already. */
  retain(id: string, seal: Seal): Promise<void>;
  /** Does nothing when the file waits no more. */
  change(id: string, next: (file: WaitingFile) => UploadProgress): Promise<void>;
  /** Forgets a file that is on its servers, or is no longer wanted there. */
  release(id: string): Promise<void>;
};

export function createUploadJournal(session: BoardSession, person: string): UploadJournal {
  const owner: FileOwner = { person, boardId: session.boardId };
  const listeners = createListeners('files on cards');
  const storing = new Map<string, Promise<void>>();
  let files: readonly WaitingFile[] = [];

  async function run(step: (rows: DeviceRows) => Promise<void>, mayHaveEnded = true): Promise<void> {
    const work = async ({ rows }: BoardTurn) => {
      await step(rows.device);
      return [...(await readWaitingFiles(rows.device, uploadsOf(owner))).values()].sort(byAge);
    };
    files = await session.turn(['device'], work, { mayHaveEnded });
    listeners.tell();
  }

  const load = () => run((rows) => deleteLoosePieces(rows, owner, (id) => storing.has(id)));

  async function store(id: string, seal: Seal): Promise<void> {
    const pieces = storePieces(session, owner, id);
    try {
      const file = await seal(pieces.add);
      const end = await pieces.finish(file.envelope);
      await run(async (rows) => {
        await makeRoom(rows, file.envelope.size);
        await rows.put(writeWaitingFile(owner, { ...file, envelope: end }));
      }, false);
    } finally {
      await pieces.settled();
      storing.delete(id);
    }
  }

  /** A server may have a file before the disk does. */
  const stored = (id: string) => storing.get(id)?.catch(() => {});

  return {
    get files() {
      return files;
    },
    onChange: listeners.add,
    load,
    async retain(id, seal) {
      const isKnown = storing.has(id) || files.some((file) => file.id === id);
      if (isKnown) throw new Error('Attachment upload id already retained');
      const storage = store(id, seal);
      storing.set(id, storage);
      try {
        await storage;
      } catch (error) {
        // what cannot be removed now goes at the next start
        await load().catch(() => {});
        throw error;
      }
    },
    async change(id, next) {
      await stored(id);
      await run(async (rows) => {
        const file = await findWaitingFile(rows, owner, id);
        if (file) await noteProgress(rows, owner, id, next(file));
      });
    },
    async release(id) {
      await stored(id);
      await run((rows) => deleteWaitingFile(rows, uploadsOf(owner) + id));
    },
  };
}

const byAge = (a: WaitingFile, b: WaitingFile) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);
