import { untilAborted } from './until-aborted.ts';

/** Whose work it is: a room, an account, a link. */
export type Owner = {
  /** False once something newer has taken its place. */
  current(): boolean;
  /** Aborts at that moment, so that nobody goes on waiting for an answer that no longer matters. */
  readonly signal?: AbortSignal;
};

/** The work was overtaken. `runAttempt` ends it without a word. */
export class Overtaken extends Error {
  override readonly name = 'Overtaken';
}

export type Attempt = {
  /** Aborts when the attempt ends before its time. */
  readonly signal: AbortSignal;
  /** Waits for the work, and throws `Overtaken` when the owner is not current before or after it. */
  step<T>(work: Promise<T> | (() => Promise<T>)): Promise<T>;
  /** Says how to close what the attempt has just opened, in case it does not reach its end. */
  opened(close: () => unknown): void;
};

/**
 * Runs work that waits for relays, signers or people. When it fails or is overtaken, what it opened is closed in reverse
 * order. Gives undefined when it was overtaken.
 */
export async function runAttempt<T>(owner: Owner, run: (attempt: Attempt) => Promise<T>): Promise<T | undefined> {
  const ended = new AbortController();
  const signal = owner.signal ? AbortSignal.any([owner.signal, ended.signal]) : ended.signal;
  const opened: (() => unknown)[] = [];
  const check = () => {
    if (!owner.current()) throw new Overtaken();
  };

  const attempt: Attempt = {
    signal,
    async step(work) {
      if (typeof work === 'function') check();
      try {
        return await untilAborted(work, signal);
      } finally {
        // also in place of a failure that concerns nobody any more
        check();
      }
    },
    opened: (close) => void opened.push(close),
  };

  try {
    return await run(attempt);
  } catch (error) {
    ended.abort(new Overtaken());
    for (const close of opened.reverse()) {
      try {
        await close();
      } catch (closing) {
        console.warn('Closing after an unfinished attempt failed:', closing);
      }
    }
    if (error instanceof Overtaken) return undefined;
    throw error;
  }
}
