import type { Clock } from '../../../../lib/flow/clock.ts';
import type { ProjectDirectory } from '../directory/project-directory.ts';

/** After this time the person reads what is wrong. */
const PATIENCE_MS = 10_000;

/**
 * Makes a change once it is known what other devices have done. Relays may tell more at any time, and a person who presses a button in that
 * moment should not have to press it again.
 */
export async function whenReady<T>(
  directory: Pick<ProjectDirectory, 'snapshot' | 'onChange'>,
  clock: Clock,
  change: () => Promise<T>,
): Promise<T> {
  const isSettled = () => {
    const { isReady, error } = directory.snapshot();
    return isReady || error !== null;
  };
  if (!isSettled()) {
    await new Promise<void>((resolve) => {
      const stopWaiting = clock.later(end, PATIENCE_MS);
      const stopHearing = directory.onChange(() => isSettled() && end());
      function end(): void {
        stopWaiting();
        stopHearing();
        resolve();
      }
    });
  }
  return change();
}
