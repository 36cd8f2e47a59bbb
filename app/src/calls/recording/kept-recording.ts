import { createListeners } from '../../../../lib/flow/listeners.ts';

/**
 * The last recording that this person has made. It is on this device alone, and ends with the page: whoever leaves the call or
 * the room still has it.
 */
export type KeptRecording = {
  readonly current: { readonly roomId: string; readonly file: File } | null;
  /** One is being put into its file. */
  readonly isFinishing: boolean;
  /** The person would lose something. */
  readonly isUnsaved: boolean;
  /** Takes the place of the one before. Gives null when there is nothing in it, or its room was forgotten meanwhile. */
  finish(roomId: string, work: Promise<File>): Promise<File | null>;
  /** The person has it elsewhere as well. */
  noteSaved(): void;
  discard(): void;
  forgetRoom(roomId: string): void;
  onChange(listener: () => void): () => void;
};

export function createKeptRecording(): KeptRecording {
  const changes = createListeners('kept recording');
  let current: KeptRecording['current'] = null;
  let isSaved = false;
  /** The room of the one that is being finished. */
  let finishing: string | null = null;

  function keep(next: KeptRecording['current']): void {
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
    async finish(roomId, work) {
      finishing = roomId;
      changes.tell();
      try {
        const file = await work;
        if (finishing === null || file.size === 0) return null;
        keep({ roomId, file });
        return file;
      } finally {
        finishing = null;
        changes.tell();
      }
    },
    noteSaved() {
      isSaved = true;
    },
    discard: () => keep(null),
    forgetRoom(roomId) {
      if (finishing === roomId) finishing = null;
      if (current?.roomId === roomId) keep(null);
    },
    onChange: changes.add,
  };
}
