import type { Clock } from './clock.ts';

/** Waits for work that cannot be stopped, no longer than somebody wants its result. Then it fails with the signal's reason. */
export function untilAborted<T>(work: Promise<T> | (() => Promise<T>), signal?: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason);
    if (signal?.aborted) {
      stop();
      // What has begun already may still fail, and somebody has to take that.
      if (typeof work !== 'function') work.catch(() => {});
      return;
    }
    const begun = typeof work === 'function' ? work() : work;
    signal?.addEventListener('abort', stop, { once: true });
    begun.then(resolve, reject).finally(() => signal?.removeEventListener('abort', stop));
  });
}

/** The same for a while. `work` is told when nobody waits for it any more. */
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
