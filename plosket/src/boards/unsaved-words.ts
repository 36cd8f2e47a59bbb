import type { BoardView } from '../../../lib/board/view.ts';
import type { DraftPlace } from '../board/drafts.ts';
import type { Draft } from '../board/settle-draft.ts';

type Unsaved = DraftPlace & Draft;

/** What the words were for, such as: Description of “Tea”. */
export function draftTitle({ field, cardId, columnId }: Unsaved, view: BoardView | null): string {
  const card = view?.records.find(({ id }) => id === cardId)?.title;
  const column = view?.columns.find(({ id }) => id === columnId)?.name;
  const about = card ?? column;
  return about ? `${field} of “${about}”` : field;
}

/** Copies all of them. Gives what came of it, for the person. */
export async function copyDrafts(drafts: readonly Unsaved[], view: BoardView | null): Promise<string> {
  const words = drafts.map((draft) => `${draftTitle(draft, view)}\n${draft.typed}`).join('\n\n');
  try {
    await navigator.clipboard.writeText(words);
    return 'Unsaved text copied.';
  } catch {
    return 'Select the text below and copy it before reloading.';
  }
}
