import type { Clock } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { BoardDocument } from '../document/board-document.ts';
import { type BoardContent, contentKey, createBoardReader } from '../document/read-board.ts';
import type { BoardStatus, BoardView, ReplacedChange } from '../view.ts';
import type { StoredBoard, StoredChanges } from './stored-board.ts';

/** What the session is at. All else on the screen follows from what is stored. */
export type Doing = {
  readonly isSaving: boolean;
  /** The disk is full, and the last change waits until there is space. */
  readonly hasNoSpace: boolean;
  /** Why the last change was not kept. */
  readonly error: string | null;
  /** The last change was taken back, and can be done again. */
  readonly isUndone: boolean;
};

export type BoardScreen = {
  snapshot(): BoardView;
  /** Costs nothing, unlike a snapshot of a large board. */
  undoable(): Pick<BoardView, 'hasUndo' | 'hasRedo'>;
  subscribe(listener: (view: BoardView) => void): () => void;
  show(doing: Partial<Doing>): void;
  /** Tells what a turn has changed, if that can be seen. */
  showStored(changes: StoredChanges): void;
  dismissReplaced(id: number): void;
};

type ScreenNeeds = {
  readonly stored: Pick<StoredBoard, 'board' | 'counters' | 'facts'>;
  readonly clock: Clock;
  readonly isReadOnly: () => boolean;
};

/** The time between two changes on screen. Hundreds of edits may arrive at once. */
const PAUSE_MS = 50;

export function createBoardScreen({ stored, clock, isReadOnly }: ScreenNeeds): BoardScreen {
  const listeners = createListeners<[BoardView]>('boards');
  const read = createBoardReader();
  let doing: Doing = { isSaving: false, hasNoSpace: false, error: null, isUndone: false };
  let replaced: readonly ReplacedChange[] = [];
  let lastReplaced = 0;
  let shown: { readonly board: BoardDocument; readonly key: string; readonly content: BoardContent } | null = null;
  let toldState = '';
  let toldAt = Number.NEGATIVE_INFINITY;
  let stopWaiting: (() => void) | undefined;

  function content() {
    const { board } = stored;
    const key = contentKey(board);
    if (shown?.board !== board || shown.key !== key) shown = { board, key, content: read(board) };
    return shown;
  }

  function status(): BoardStatus {
    if (isReadOnly() || stored.facts.ended) return 'read-only';
    if (doing.isSaving) return 'saving';
    if (stored.counters.writerHold) return 'held';
    return doing.error === null ? 'saved' : 'error';
  }

  /** All that is shown beside the content. */
  function state() {
    const { counters, facts, board } = stored;
    const { localOnly, creationPhase, ended } = facts;
    const { writerHold, closeRequested, closingBoard, keeperRekeyHold } = counters;
    const canUndo = board.lastChange.length > 0;
    return {
      status: status(),
      localOnly,
      hasUndo: canUndo && !doing.isUndone,
      hasRedo: canUndo && doing.isUndone,
      ...(creationPhase && { creationPhase }),
      ...(doing.error !== null && { error: doing.error }),
      ...(doing.hasNoSpace && { hasNoSpace: true as const }),
      ...(writerHold && { holdReason: writerHold }),
      ...((closeRequested || closingBoard) && { closing: true as const }),
      ...(keeperRekeyHold && { changingKey: true as const }),
      ...(ended && { ended }),
    };
  }

  function snapshot(): BoardView {
    const { boardId, currentEpoch, receiverGeneration } = stored.counters;
    const { key, content: onBoard } = content();
    const activityKey = [key, currentEpoch, receiverGeneration].join(':');
    return { boardId, activityKey, replaced, ...onBoard, ...state() };
  }

  function tell(): void {
    stopWaiting?.();
    stopWaiting = undefined;
    toldAt = clock.steadyMs();
    toldState = JSON.stringify(state());
    if (listeners.size > 0) listeners.tell(snapshot());
  }

  return {
    snapshot,
    undoable: state,
    subscribe(listener) {
      const leave = listeners.add(listener);
      listener(snapshot());
      return leave;
    },
    show(next) {
      doing = { ...doing, ...next };
      tell();
    },
    showStored(changes) {
      if (changes.isByOthers) doing = { ...doing, error: null, isUndone: false };
      replaced = [...replaced, ...changes.replaced.map((each) => ({ ...each, id: ++lastReplaced }))];
      if (!changes.isByOthers && changes.replaced.length === 0 && JSON.stringify(state()) === toldState) return;
      const wait = toldAt + PAUSE_MS - clock.steadyMs();
      if (wait <= 0) tell();
      else stopWaiting ??= clock.later(tell, wait);
    },
    dismissReplaced(id) {
      const others = replaced.filter((each) => each.id !== id);
      if (others.length === replaced.length) return;
      replaced = others;
      tell();
    },
  };
}
