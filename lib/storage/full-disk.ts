import { type Clock, pause } from '../flow/clock.ts';
import { untilAborted } from '../flow/until-aborted.ts';

/** Whether the error says that the storage is full. The engine and a disk say so by its name. */
export const isFull = (error: unknown): boolean => (error as Partial<Error> | null)?.name === 'QuotaExceededError';

type SpaceNeeds = {
  readonly clock: Clock;
  /** Ends the wait, which then rejects. */
  readonly signal: AbortSignal;
  /** Called after each attempt for which the disk had no space. */
  onFull(error: unknown): void;
};

/**
 * On a full disk, the engine first closes the database in the middle of its work. The write that met it fails with an
 * input error, and all others without a reason.
 */
const CLOSING = ['AbortError', 'UnknownError'];

/** The time between two attempts: on a full disk, and when the engine has just closed the database. */
const [SPACE_AGAIN_MS, OPEN_AGAIN_MS] = [3_000, 200];
/** The engine says that the disk is full when it is to open the database again. */
const MOST_CLOSED = 3;

/** Writes to a database as soon as the disk has space for it. Each attempt must leave nothing behind when it fails. */
export async function onceThereIsSpace<T>(write: () => Promise<T>, { clock, signal, onFull }: SpaceNeeds): Promise<T> {
  for (let closed = 0; ; ) {
    try {
      return await write();
    } catch (error) {
      const isClosed = CLOSING.includes((error as Partial<Error> | null)?.name ?? '');
      if (signal.aborted || (isClosed ? ++closed > MOST_CLOSED : !isFull(error))) throw error;
      if (!isClosed) onFull(error);
      await untilAborted(pause(clock, isClosed ? OPEN_AGAIN_MS : SPACE_AGAIN_MS), signal);
    }
  }
}
