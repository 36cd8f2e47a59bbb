import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { KeptView } from './view-choice.ts';

type Viewer = { readonly person: string; readonly boardId: string };

/** Remembers the view in which the person uses a board. Where that fails, the board opens all the same, as a new one does. */
export async function openKeptView(database: PlosketDatabase, { person, boardId }: Viewer): Promise<KeptView> {
  const id = `ui:view:${person}:${boardId}`;
  const last = await database
    .read(['device'], ({ device }) => device.get(id))
    .catch((error) => console.warn('boards: how this board was looked at cannot be read:', error));
  return {
    last,
    keep({ view, sort }) {
      database
        .write(['device'], ({ device }) => device.put({ id, view, sort }))
        .catch((error) => console.warn('boards: a view is not remembered:', error));
    },
  };
}
