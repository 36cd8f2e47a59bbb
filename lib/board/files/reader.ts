import type { KeptFiles } from '../../files/kept-files.ts';
import { downloadServers, type FileServers } from '../places/board-servers.ts';
import type { AttachmentReference } from '../view.ts';
import { type DownloadNeeds, downloadEnvelope, NoValidAttachmentError } from './download.ts';
import type { FileState } from './file-row.ts';
import { openAttachment } from './seal.ts';

type ReaderNeeds = Pick<DownloadNeeds, 'clock' | 'fetch' | 'signal'> & {
  readonly kept: Pick<KeptFiles, 'get' | 'keep'>;
  readonly isOnline: () => boolean;
  readServers(): Promise<FileServers>;
  /** The file was opened from this device's copy. */
  giveBack(file: AttachmentReference, envelope: Blob): void;
  onChange(): void;
};

/** Fetches files of cards that the person wants to see. */
export type AttachmentReader = {
  /** How far a file has come, or why it could not be had the last time. */
  stateOf(id: string): FileState | undefined;
  readonly running: number;
  /** Gives null where the state says why. */
  read(file: AttachmentReference, signal?: AbortSignal): Promise<Blob | null>;
};

export function createAttachmentReader(needs: ReaderNeeds): AttachmentReader {
  const { kept, isOnline, readServers, giveBack, onChange } = needs;
  const states = new Map<string, FileState>();

  function show(id: string, state: FileState | null): void {
    if (state) states.set(id, state);
    else states.delete(id);
    onChange();
  }

  async function fetchFile(file: AttachmentReference, signal: AbortSignal): Promise<Blob | FileState> {
    const copy = await kept.get(file.hash);
    // servers may still have a file whose copy is damaged
    const opened = copy && (await openAttachment(copy, file, signal).catch(() => null));
    signal.throwIfAborted();
    if (copy && opened) {
      giveBack(file, copy);
      return opened;
    }
    const total = file.encryptedSize;
    let shown = 0;
    const onReceived = (received: number) => {
      // pieces are small, and each time the card is drawn
      if (received < total && received - shown < total / 100) return;
      shown = received;
      show(file.id, { kind: 'downloading', received, total });
    };
    show(file.id, { kind: 'downloading', received: 0, total });
    const servers = downloadServers(file.servers, await readServers());
    if (servers.length === 0) return { kind: 'no-servers' };
    try {
      const envelope = await downloadEnvelope(file, servers, { ...needs, signal, onReceived });
      const source = await openAttachment(envelope, file, signal);
      void kept.keep(file.hash, envelope);
      return source;
    } catch (error) {
      signal.throwIfAborted();
      if (!(error instanceof NoValidAttachmentError)) {
        console.warn('boards: a file does not open:', error);
        return { kind: 'unreadable' };
      }
      // an engine may call itself offline where servers answer all the same
      if (!isOnline()) return { kind: 'offline-download' };
      return { kind: error.isUnanswered ? 'unanswered' : 'gone', servers: servers.length };
    }
  }

  return {
    stateOf: (id) => states.get(id),
    get running() {
      return [...states.values()].filter(({ kind }) => kind === 'downloading').length;
    },
    async read(file, given) {
      const { id } = file;
      if (states.get(id)?.kind === 'downloading') return null;
      const signal = given ? AbortSignal.any([needs.signal, given]) : needs.signal;
      const result = await fetchFile(file, signal).catch((error) => {
        if (!signal.aborted) console.warn('boards: a file cannot be read:', error);
        return null;
      });
      const isFile = result !== null && !('kind' in result);
      show(id, isFile ? null : result);
      return isFile ? result : null;
    },
  };
}
