import { untilAborted } from './until-aborted.ts';

/** The room, account or link that the work is for. */
export type Owner = {
  /** False once a newer owner has taken its place. */
  current(): boolean;
  /** Aborts when the owner is no longer current, so that its work stops waiting. */
  readonly signal?: AbortSignal;
};

/** Thrown when the owner is no longer current. `runAttempt` catches it and does not report it. */
export class Overtaken extends Error {
  override readonly name = 'Overtaken';
}

export type Attempt = {
  /** Aborts when the attempt fails or its owner is no longer current. */
  readonly signal: AbortSignal;
  /** Waits for the work, and throws `Overtaken` when the owner is not current before or after it. */
  step<T>(work: Promise<T> | (() => Promise<T>)): Promise<T>;
  /** Registers how to close what the attempt has just opened. It runs only when the attempt does not reach its end. */
  opened(close: () => unknown): void;
};

/**
 * Runs work that waits for relays, signers or people. When the work fails or its owner is no longer current, everything it
 * opened is closed in reverse order. Resolves with undefined when the owner was no longer current.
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
        // when the owner is no longer current, `Overtaken` takes the place of any other error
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
