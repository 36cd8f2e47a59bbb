import type { Owner } from './attempt.ts';

/**
 * The time for which a page, a person at this window or an open room exists. Its parts register here how they end, and the
 * attempts that belong to it end with it.
 */
export interface Life extends Owner {
  /** True until the life closes. */
  current(): boolean;
  /** Aborts as soon as the life closes. */
  readonly signal: AbortSignal;
  /** Registers work for the end. The last registered runs first. A life that has already closed runs it at once. */
  onClose(undo: () => unknown): void;
  /** Resolves when everything registered has ended. It may be called twice. */
  close(): Promise<void>;
}

export function createLife(): Life {
  const end = new AbortController();
  const undoing: (() => unknown)[] = [];
  let closing: Promise<void> | undefined;

  /** Work that ends at once has ended before this returns, up to the first that takes time. */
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

/** Work that fails does not stop the rest. Returns undefined when there is nothing to wait for. */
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
