import type { BoardView } from '../../../lib/board/view.ts';
import type { PlacedDraft } from './drafts.ts';

/** What the words were for, such as: Description of “Tea”. */
export function draftTitle({ field, cardId, columnId }: PlacedDraft, view: BoardView | null): string {
  const card = view?.records.find(({ id }) => id === cardId)?.title;
  const column = view?.columns.find(({ id }) => id === columnId)?.name;
  const about = card ?? column;
  return about ? `${field} of “${about}”` : field;
}

/** Copies all of them. Gives what came of it, for the person. */
export const copyDrafts = async (drafts: readonly PlacedDraft[], view: BoardView | null): Promise<string> =>
  (await copyWords(drafts, view)) ? 'Unsaved text copied.' : 'Select the text below and copy it before reloading.';

/** Gives false where the browser does not allow it. */
export async function copyWords(drafts: readonly PlacedDraft[], view: BoardView | null): Promise<boolean> {
  const words = drafts.map((draft) => `${draftTitle(draft, view)}\n${draft.typed}`).join('\n\n');
  try {
    await navigator.clipboard.writeText(words);
    return true;
  } catch {
    return false;
  }
}
