/*
 * Lets the room upload files for a card and shows them as rows beside the attachments already
 * saved. An added file becomes an entry in a shared set and starts at once. On success the board
 * gets the attachment and the entry goes; on failure the entry stays with a reason and ways to try
 * again. Every change tells the listeners, which then read the rows anew. Each attempt has its own
 * abort signal, which decides whether late answers still count.
 */
import { LONGEST_ACTIVITY_TEXT } from '../../../lib/board/document/read-card.ts';
import type { HostedBoard } from '../../../lib/board/hosted/hosted-board.ts';
import type { RoomBoardFiles, UploadedFile } from '../../../lib/board/room-frame.ts';
import type { AttachmentReference } from '../../../lib/board/view.ts';
import { originOrNull } from '../../../lib/files/blossom-address.ts';
import { safeFileName } from '../../../lib/files/file-names.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import {
  FILE_ACTIONS,
  type FileAction,
  fileRowActions,
  sendToLabel,
  takeOffQuestion,
} from '../board/files/row-words.ts';
import type { BoardFiles, CardFile } from '../board/options.ts';

export type HostedUploadsNeeds = {
  readonly board: HostedBoard;
  readonly host: RoomBoardFiles;
  readonly self: string;
  readonly dialogs: DialogQueue;
  say(text: string): void;
};

/**
 * Changed in place by run, so a retry keeps its id and its place among the rows.
 */
type Upload = {
  readonly id: string;
  readonly cardId: string;
  readonly file: File;
  attempt: AbortController;
  text: string;
  hasFailed: boolean;
  /** The origin of the one that is offered after another has refused the file. */
  nextServer: string | null;
};

const LONGEST_LINE = 300;
const GETTING_READY = 'Getting ready…';

/** Files that the room uploads for its board. */
export function createHostedUploads(needs: HostedUploadsNeeds): BoardFiles & { close(): void } {
  const { board, host, self, dialogs, say } = needs;
  const listeners = createListeners('boards');
  // Holds what is running or has failed. Attached and dropped files are no longer in it.
  const uploads = new Set<Upload>();
  let count = 0;

  async function run(upload: Upload, server?: string): Promise<void> {
    const { file, cardId } = upload;
    const attempt = new AbortController();
    const { signal } = attempt;
    // Resets everything that a failed attempt left behind, so a retry starts with a clean row and
    // its own signal.
    Object.assign(upload, { attempt, text: GETTING_READY, hasFailed: false, nextServer: null });
    listeners.tell();
    try {
      const progress = (line: string) => {
        const text = shortLine(line);
        // Lines that come after a drop or a failure must not overwrite the state, and empty or
        // repeated ones are not worth a redraw.
        if (signal.aborted || upload.hasFailed || !text || text === upload.text) return;
        upload.text = text;
        listeners.tell();
      };
      const uploaded = await host.add(file, signal, progress, server);
      // The row may have been dropped while the host was working; the file is then not attached,
      // even though the upload came through.
      if (signal.aborted) return;
      // Attached before the entry goes. If attaching throws, the row is still there and shows the
      // failure.
      board.attach(cardId, readUploaded(uploaded));
      uploads.delete(upload);
    } catch (error) {
      if (signal.aborted) return;
      upload.hasFailed = true;
      upload.text = shortLine(problemOf(error)) || 'Not attached.';
      // Anything can be thrown, even null, so the property is read with care and kept only if it
      // yields an origin.
      upload.nextServer = originOrNull(String((error as { readonly nextServer?: unknown } | null)?.nextServer));
      say(`${file.name}: ${upload.text}`);
    }
    listeners.tell();
  }

  function drop(upload: Upload): void {
    // Aborting comes first: the attempt still under way sees its signal and ends without a
    // message.
    upload.attempt.abort();
    uploads.delete(upload);
    listeners.tell();
  }

  async function takeOff(cardId: string, { id, name }: AttachmentReference): Promise<void> {
    const where = board.snapshot().name.trim() || 'this board';
    const isMeant = await dialogs.confirmAction(takeOffQuestion(name, where));
    // The board may have closed while the question was open, so this is checked after the answer.
    if (!isMeant || board.isClosed) return;
    // Cut to the longest activity text, since a long file name could exceed it.
    const note = { authorPubkey: self, recordId: cardId, text: `removed ${name}`.slice(0, LONGEST_ACTIVITY_TEXT) };
    try {
      await board.dispatch({ type: 'removeAttachment', recordId: cardId, id }, note);
    } catch (error) {
      console.warn('boards: a file was not taken off its card:', error);
      say(`${name} could not be taken off. Try again.`);
    }
  }

  function savedRow(cardId: string, file: AttachmentReference): CardFile {
    const { id, name, size, type } = file;
    const open = (mode: 'open' | 'download') => host.open(readUploaded(file), mode);
    const run: Readonly<Record<FileAction, () => void>> = {
      open: () => open('open'),
      download: () => open('download'),
      remove: () => void takeOff(cardId, file),
      // The record needs an entry for each action, but a saved file has nothing to retry.
      retry() {},
    };
    const actions = fileRowActions(type, true, { kind: 'saved' });
    return {
      id,
      name: safeFileName(name),
      size,
      type,
      actions: actions.map((action) => ({ label: FILE_ACTIONS[action], run: run[action] })),
    };
  }

  function uploadRow(upload: Upload): CardFile {
    const { id, file, text, hasFailed, nextServer } = upload;
    const { name, size, type } = file;
    const retry = { label: FILE_ACTIONS.retry, run: () => void run(upload) };
    const remove = { label: FILE_ACTIONS.remove, run: () => drop(upload) };
    const next = nextServer ? [{ label: sendToLabel(nextServer), run: () => void run(upload, nextServer) }] : [];
    // A running upload offers only remove. A failed one offers retry and remove, preceded by the
    // next server if there is one.
    return { id, name, size, type, text, hasFailed, actions: hasFailed ? [...next, retry, remove] : [remove] };
  }

  return {
    rows: ({ id, attachments }) => [
      ...attachments.map((file) => savedRow(id, file)),
      ...[...uploads].filter(({ cardId }) => cardId === id).map(uploadRow),
    ],
    add(cardId, files) {
      for (const file of files) {
        const id = `waiting-${++count}`;
        // Only fills the field until run puts its own controller there, which happens before its
        // first wait.
        const attempt = new AbortController();
        const upload = { id, cardId, file, attempt, text: GETTING_READY, hasFailed: false, nextServer: null };
        uploads.add(upload);
        void run(upload);
      }
    },
    onChange: listeners.add,
    close() {
      // Cleared before the drops, so that aborting the uploads no longer causes redraws.
      listeners.clear();
      for (const upload of uploads) drop(upload);
    },
  };
}

/**
 * Anything but text becomes empty, which callers treat as nothing to show.
 */
const shortLine = (line: unknown) => (typeof line === 'string' ? line.trim().slice(0, LONGEST_LINE) : '');

/** Errors of another window are none of this one's. */
const problemOf = (error: unknown): unknown =>
  typeof error === 'string' ? error : (error as { readonly message?: unknown } | null | undefined)?.message;

/** A copy: neither side can change what the other one has. */
const readUploaded = ({ hash, key, name, type, size, encryptedSize, servers }: UploadedFile): UploadedFile => ({
  hash: String(hash),
  key: String(key),
  name: String(name),
  type: String(type),
  size: Number(size),
  encryptedSize: Number(encryptedSize),
  servers: Array.from(servers, String),
});
