import { editFailureText } from '../../../lib/board/document/edit-size.ts';

/** Why a change was not kept, for whoever made it. */
export const refusalText = (error: unknown): string =>
  editFailureText(error, 'The change could not be saved. Try again.');

/** The same, where it stands above the board and not beside a field. */
export const saveProblem = (error?: unknown): string =>
  editFailureText(error, 'The change could not be saved. Your last saved version has been kept.');
