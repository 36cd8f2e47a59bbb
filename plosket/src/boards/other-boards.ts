import { openFollower } from '../../../lib/board/session/follower.ts';
import { documentVersion } from '../../../lib/board/session/load-document.ts';
import { listDeviceBoards, UNTITLED } from '../../../lib/board/store/boards-here.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { boardAddress } from '../board/address.ts';
import type { OtherBoards } from '../board/options.ts';
import type { PaletteItem } from '../board/palette.tsx';
import { assigneesIn, boardMembers } from '../words/people.ts';
import { cardSearchText } from '../words/search.ts';
import type { PersonBoards } from './person-boards.ts';
import { untilIdle } from './until-idle.ts';

type Needs = Pick<PersonBoards, 'database' | 'device' | 'person' | 'clock' | 'current' | 'go'>;

type Known = { readonly changedAt: string | null; readonly cards: readonly PaletteItem[] };

/** What the search finds on all boards of a person. Each is read when nothing else is to do, and kept until it changes. */
export function createOtherBoards({ database, device, person, clock, current, go }: Needs): OtherBoards {
  const changed = createListeners('boards');
  const known = new Map<string, Known>();
  let boards: readonly PaletteItem[] = [];
  let isReading = false;

  const versionOf = (boardId: string): Promise<string | null> =>
    database.read(['counters'], async (all) => {
      const counters = await all.ofBoard(boardId).get('counters');
      return counters ? documentVersion(counters) : null;
    });

  async function readCards(boardId: string): Promise<void> {
    const changedAt = await versionOf(boardId);
    if (known.get(boardId)?.changedAt === changedAt) return;
    await untilIdle();
    const follower = await openFollower({ boardId, device, database, clock });
    known.set(boardId, { changedAt, cards: cardsOf(follower.snapshot(), go) });
    await follower.close();
    changed.tell();
  }

  async function read(): Promise<void> {
    const here = await listDeviceBoards(database, { person: person.pubkey, device });
    boards = here.map(({ boardId, name }) => ({
      id: boardId,
      title: name || UNTITLED,
      run: () => go(boardAddress(boardId, null)),
    }));
    for (const boardId of known.keys()) if (!here.some((board) => board.boardId === boardId)) known.delete(boardId);
    changed.tell();
    for (const { boardId } of here) {
      if (!current()) return;
      await readCards(boardId).catch((error) => console.warn('boards: the search lacks one:', error));
    }
  }

  return {
    cards: () => [...known.values()].flatMap(({ cards }) => cards),
    boards: () => boards,
    onChange: changed.add,
    refresh() {
      if (isReading) return;
      isReading = true;
      void read()
        .catch((error) => current() && console.warn('boards: the search lacks some:', error))
        .finally(() => {
          isReading = false;
        });
    },
  };
}

function cardsOf(view: BoardView, go: PersonBoards['go']): readonly PaletteItem[] {
  const columns = new Map(view.columns.filter(({ archived }) => !archived).map(({ id, name }) => [id, name]));
  const labels = new Map(view.labels.map((label) => [label.id, label]));
  const members = boardMembers(view.memberNames, [], assigneesIn(view.records));
  return view.records
    .filter(({ archived, status }) => !archived && columns.has(status))
    .map((card) => ({
      id: `${view.boardId}/${card.id}`,
      title: card.title,
      context: `${view.name || UNTITLED} · ${columns.get(card.status)}`,
      searchText: cardSearchText(card, labels, members),
      run: () => go(boardAddress(view.boardId, card.id)),
    }));
}
