import * as Y from 'yjs';
import { isHexKey } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { BoardCommand } from '../commands.ts';
import { type BoardDocument, openBoardDocument } from '../document/board-document.ts';
import { addActivity, addAttachment } from '../document/card-details.ts';
import { assertShareableEdit } from '../document/edit-size.ts';
import { boardIdOf } from '../document/meta.ts';
import { type BoardContent, createBoardReader } from '../document/read-board.ts';
import { LONGEST_ACTIVITY_TEXT } from '../document/read-card.ts';
import { roomBoardSeed } from '../document/room-seed.ts';
import { runBoardCommand } from '../document/run-command.ts';
import { stripDeleteSet } from '../document/update-shape.ts';
import { createPersonClientId } from '../encoding/person-client-id.ts';
import type { ActivityNote, Board } from '../ports.ts';
import type { UploadedFile } from '../room-frame.ts';
import type { BoardView } from '../view.ts';

export type HostedBoardNeeds = {
  /** The public key of the person who writes here. */
  readonly self: string;
  readonly clock: Pick<Clock, 'nowMs'>;
  /** All that the board's host has, as one update. */
  state(): Uint8Array;
  /** Hands over a change. The host refuses it by throwing. */
  push(update: Uint8Array): void;
};

/** A board whose history another part of the program keeps, such as the chat of its room. */
export type HostedBoard = Board & {
  /** Puts an uploaded file on a card. Gives its id there. */
  attach(cardId: string, file: UploadedFile): string;
  /** What others have changed. */
  applyRemote(update: Uint8Array): void;
  /** Has the board drawn again, because something beside it has changed. */
  notify(): void;
  state(): Uint8Array;
  close(): void;
};

export function openHostedBoard(needs: HostedBoardNeeds): HostedBoard {
  const { self, clock, push } = needs;
  if (!isHexKey(self)) throw new Error('The host did not say who is editing');
  const listeners = createListeners<[BoardView]>('boards');
  const read = createBoardReader();
  let board = load();
  const boardId = boardIdOf(board);
  let changes = 0;
  let shown: { readonly changes: number; readonly content: BoardContent } | null = null;
  let isUndone = false;
  let isClosed = false;

  function load(): BoardDocument {
    const doc = new Y.Doc();
    for (const update of [roomBoardSeed(), needs.state()]) if (update.length > 0) Y.applyUpdate(doc, update);
    doc.clientID = createPersonClientId(self);
    return openBoardDocument(clock, doc);
  }

  function snapshot(): BoardView {
    const canUndo = board.lastChange.length > 0;
    // a single change has several callers ask for the view
    if (shown?.changes !== changes) shown = { changes, content: read(board) };
    return {
      boardId,
      activityKey: `${changes}`,
      ...shown.content,
      status: 'saved',
      localOnly: false,
      hasUndo: canUndo && !isUndone,
      hasRedo: canUndo && isUndone,
      replaced: [],
    };
  }

  const notify = () => {
    if (!isClosed && listeners.size > 0) listeners.tell(snapshot());
  };

  /** The host has what was there before: nothing of it is kept here for the case that a change fails. */
  function restore(): void {
    board = load();
    changes++;
    isUndone = false;
    notify();
  }

  function commit<T>(change: (board: BoardDocument) => T): T {
    if (isClosed) throw new Error('This board is closed');
    const updates: Uint8Array[] = [];
    const hear = (update: Uint8Array) => void updates.push(update);
    const { doc } = board;
    doc.on('update', hear);
    try {
      const result = doc.transact(() => change(board));
      if (updates.length === 0) return result;
      const update = Y.mergeUpdates(updates);
      const stripped = stripDeleteSet(update);
      assertShareableEdit(stripped.ok ? stripped.stripped : update);
      push(update);
      changes++;
      return result;
    } catch (error) {
      if (updates.length > 0) restore();
      throw error;
    } finally {
      doc.off('update', hear);
    }
  }

  function assertOwn(command: BoardCommand, note: ActivityNote | undefined): void {
    if (command.type === 'addComment' && command.authorPubkey !== self) {
      throw new Error('A comment is written in your own name');
    }
    if (note && note.authorPubkey !== self) throw new Error('An activity line is written in your own name');
  }

  return {
    boardId,
    get isClosed() {
      return isClosed;
    },
    snapshot,
    subscribe(listener) {
      const leave = listeners.add(listener);
      listener(snapshot());
      return leave;
    },
    async dispatch(command, note) {
      if (isClosed) throw new Error('This board is closed');
      const { hasUndo, hasRedo } = snapshot();
      if ((command.type === 'undo' && !hasUndo) || (command.type === 'redo' && !hasRedo)) return {};
      assertOwn(command, note);
      const before = changes;
      const id = commit((into) => {
        const made = runBoardCommand(into, command);
        const card = note?.recordId ?? made;
        if (note && card && into.records.has(card)) addActivity(into, card, self, note.text);
        return made;
      });
      if (changes > before) {
        isUndone = command.type === 'undo';
        notify();
      }
      return id === undefined ? {} : { id };
    },
    attach(cardId, file) {
      const { hash, key, name, type, size, encryptedSize, servers } = file;
      const id = crypto.randomUUID();
      const addedAt = clock.nowMs();
      commit((into) => {
        const reference = { id, hash, key, name, type, size, encryptedSize, servers: [...servers], addedAt };
        addAttachment(into, cardId, reference);
        addActivity(into, cardId, self, `attached ${name}`.slice(0, LONGEST_ACTIVITY_TEXT), addedAt);
      });
      notify();
      return id;
    },
    dismissReplaced() {},
    applyRemote(update) {
      if (isClosed) return;
      const { doc } = board;
      const { clientID } = doc;
      try {
        Y.applyUpdate(doc, update);
        // the library chooses another id when another member has written under this one
        if (doc.clientID !== clientID) doc.clientID = createPersonClientId(self);
      } catch (error) {
        console.warn('boards: an update from the room cannot be read:', error);
        return;
      }
      changes++;
      // what is taken back now would take others' words with it
      board.lastChange = [];
      isUndone = false;
      notify();
    },
    notify,
    state: () => Y.encodeStateAsUpdate(board.doc),
    close() {
      isClosed = true;
      listeners.clear();
    },
  };
}
