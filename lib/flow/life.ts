import type { Owner } from './attempt.ts';

/**
 * How long something lasts: the page, a person at this window, an open room. What serves it registers here how it ends, and
 * attempts that belong to it end with it.
 */
export interface Life extends Owner {
  /** True until it closes. */
  current(): boolean;
  /** Aborts at the very moment. */
  readonly signal: AbortSignal;
  /** Runs when it closes, last registered first; at once when it has closed already. */
  onClose(undo: () => unknown): void;
  /** May be called twice. Resolves when everything that was registered has ended. */
  close(): Promise<void>;
}

export function createLife(): Life {
  const end = new AbortController();
  const undoing: (() => unknown)[] = [];
  let closing: Promise<void> | undefined;

  /** What ends at once ends before this returns, up to the first that takes its time. */
  async function undoAll(): Promise<void> {
    end.abort();
    for (let undo = undoing.pop(); undo; undo = undoing.pop()) {
      const ended = run(undo);
      if (ended) await ended;
    }
  }

  return {
    signal: end.signal,
    current: () => !end.signal.aborted,
    onClose(undo) {
      if (end.signal.aborted) void run(undo);
      else undoing.push(undo);
    },
    close() {
      closing ??= undoAll();
      return closing;
    },
  };
}

/** What fails to end keeps nothing else from ending. Gives nothing when all is done. */
function run(undo: () => unknown): Promise<void> | undefined {
  const failed = (error: unknown) => console.warn('Something did not end well:', error);
  try {
    const ended = undo();
    return isPromise(ended) ? ended.then(() => {}, failed) : undefined;
  } catch (error) {
    failed(error);
    return undefined;
  }
}

const isPromise = (value: unknown): value is Promise<unknown> =>
  typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function';
