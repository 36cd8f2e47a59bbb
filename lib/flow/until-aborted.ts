import type { Clock } from './clock.ts';

/** Waits for work that cannot be stopped, until the signal aborts. Then it rejects with the signal's reason. */
export function untilAborted<T>(work: Promise<T> | (() => Promise<T>), signal?: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason);
    if (signal?.aborted) {
      stop();
      // Work that has already begun may still fail, and its error must be caught.
      if (typeof work !== 'function') work.catch(() => {});
      return;
    }
    const begun = typeof work === 'function' ? work() : work;
    signal?.addEventListener('abort', stop, { once: true });
    begun.then(resolve, reject).finally(() => signal?.removeEventListener('abort', stop));
  });
}

/** Waits for work for a limited time. The signal that `work` gets aborts when the caller no longer waits. */
export async function inTime<T>(
  clock: Clock,
  milliseconds: number,
  failure: string,
  work: (signal: AbortSignal) => Promise<T>,
  cancelled?: AbortSignal,
): Promise<T> {
  const late = new AbortController();
  const stop = clock.later(() => late.abort(new Error(failure)), milliseconds);
  const signal = cancelled ? AbortSignal.any([cancelled, late.signal]) : late.signal;
  try {
    return await untilAborted(() => work(signal), signal);
  } finally {
    stop();
  }
}
