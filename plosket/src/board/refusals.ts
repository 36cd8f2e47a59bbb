import { editFailureText } from '../../../lib/board/document/edit-size.ts';
import { isFull } from '../../../lib/storage/full-disk.ts';

/** For as long as the last change waits for space on the disk. */
export const WAITS_FOR_SPACE =
  'This device has no space left. Your last change is kept in this window, and saved once there is some. Make space on the disk before you close the window.';

const NO_SPACE =
  'This device has no space left, so this is not saved yet. Make space on the disk before you close the window, then try again.';

/** The reason why a change was not kept, as a sentence for its writer. */
export const refusalText = (error: unknown): string =>
  isFull(error) ? NO_SPACE : editFailureText(error, 'The change could not be saved. Try again.');

/** The sentence about a change that was not kept, for a place above the board and not beside a field. */
export const saveProblem = (error?: unknown): string =>
  isFull(error)
    ? NO_SPACE
    : editFailureText(error, 'The change could not be saved. Your last saved version has been kept.');
