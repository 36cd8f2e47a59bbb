import { showInPlace } from '../../../lib/ui/in-place.ts';

export const showStartProblem = (window: Window): void =>
  showInPlace(window, {
    title: 'Quendle could not start',
    words: 'Something in this window failed. Your rooms and messages are kept as they were.',
    again: () => window.location.reload(),
  });

/** Builds a part of the window. The name tells in the log which one it was, when that fails. */
export function part<T>(name: string, build: () => T): T {
  try {
    return build();
  } catch (error) {
    throw new Error(`The part of the window that failed: ${name}`, { cause: error });
  }
}
