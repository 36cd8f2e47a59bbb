import type { Status } from './status-line.ts';

const NOT_KEPT = 'This device could not keep your choice. Check that its disk has space left, then try again.';

/** Writes down what the person has chosen. Where that fails it stays as it was, and they hear of it. */
export function keepChoice(write: () => void, showStatus: (status: Status) => void): void {
  try {
    write();
  } catch (error) {
    console.warn('A setting could not be kept:', error);
    showStatus({ kind: 'problem', text: NOT_KEPT });
  }
}
