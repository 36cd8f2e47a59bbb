import { FileServerError } from '../../files/file-server-error.ts';
import type { Clock } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';

/** How long a server may keep silent. Whatever goes on, however slowly, goes on. */
const SILENCE_MS = 30_000;

export type Patience = {
  /** Something has moved. */
  renew(): void;
  /** Ends the watch: from here on there is no way to tell whether something moves. */
  end(): void;
};

/** Ends a transfer once nothing moves any more. */
export async function whileItMoves<T>(
  clock: Clock,
  given: AbortSignal,
  transfer: (signal: AbortSignal, patience: Patience) => Promise<T>,
): Promise<T> {
  const silent = new AbortController();
  const signal = AbortSignal.any([given, silent.signal]);
  const fail = () => silent.abort(new FileServerError('The file server went silent.', { unreachable: true }));
  let end = clock.later(fail, SILENCE_MS);
  const patience: Patience = {
    renew() {
      end();
      end = clock.later(fail, SILENCE_MS);
    },
    end: () => end(),
  };
  try {
    return await untilAborted(() => transfer(signal, patience), signal);
  } finally {
    end();
  }
}
