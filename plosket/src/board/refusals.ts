import { editFailureText } from '../../../lib/board/document/edit-size.ts';

/** The reason why a change was not kept, as a sentence for its writer. */
export const refusalText = (error: unknown): string =>
  editFailureText(error, 'The change could not be saved. Try again.');

/** The sentence about a change that was not kept, for a place above the board and not beside a field. */
export const saveProblem = (error?: unknown): string =>
  editFailureText(error, 'The change could not be saved. Your last saved version has been kept.');
