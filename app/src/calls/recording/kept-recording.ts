import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { DiskCopy } from './recording-on-disk.ts';

/**
 * The last recording that this person has made. It is on this device alone: a person who leaves the call or the room still has
 * it, and so does one whose program was killed.
 */
export type KeptRecording = {
  readonly current: { readonly roomId: string; readonly file: File } | null;
  /** One is being put into its file. */
  readonly isFinishing: boolean;
  /** The person has it nowhere else. */
  readonly isUnsaved: boolean;
  /** It would not be there again if the program ended now. */
  readonly mayBeLost: boolean;
  /**
   * Takes the place of the one before. Gives null when there is nothing in it, or its room was forgotten meanwhile. The copy on the
   * disk stays as long as the person has the recording nowhere else.
   */
  finish(roomId: string, work: Promise<File>, copy: KeptCopy): Promise<File | null>;
  /** The person has it elsewhere as well. */
  noteSaved(): void;
  discard(): void;
  forgetRoom(roomId: string): void;
  onChange(listener: () => void): () => void;
};

type KeptCopy = Pick<DiskCopy, 'isWhole' | 'remove'>;

export function createKeptRecording(): KeptRecording {
  const changes = createListeners('kept recording');
  let current: KeptRecording['current'] = null;
  let isSaved = false;
  let onDisk: KeptCopy | null = null;
  /** The room of the one that is being finished. */
  let finishing: string | null = null;

  function keep(next: KeptRecording['current'], copy: KeptCopy | null): void {
    onDisk?.remove();
    onDisk = copy;
    current = next;
    isSaved = false;
    changes.tell();
  }

  return {
    get current() {
      return current;
    },
    get isFinishing() {
      return finishing !== null;
    },
    get isUnsaved() {
      return finishing !== null || (current !== null && !isSaved);
    },
    get mayBeLost() {
      return finishing !== null || (current !== null && !isSaved && !onDisk?.isWhole);
    },
    async finish(roomId, work, copy) {
      finishing = roomId;
      changes.tell();
      try {
        const file = await work;
        if (finishing === null || file.size === 0) {
          copy.remove();
          return null;
        }
        keep({ roomId, file }, copy);
        return file;
      } finally {
        finishing = null;
        changes.tell();
      }
    },
    noteSaved() {
      isSaved = true;
      onDisk?.remove();
      onDisk = null;
    },
    discard: () => keep(null, null),
    forgetRoom(roomId) {
      if (finishing === roomId) finishing = null;
      if (current?.roomId === roomId) keep(null, null);
    },
    onChange: changes.add,
  };
}
