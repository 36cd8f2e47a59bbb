import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { BoardNotice } from '../board/options.ts';
import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import { NAME_SAVED, NameInput } from './own-name.tsx';

/** The notice in which a person without a name on a shared board can give one. */
export type NameOffer = (view: BoardView) => readonly BoardNotice[];

/**
 * Offers the field once on each board, with the name that the person goes by in chats. Other members read the beginning of a key until then.
 * Nothing is written before the person presses.
 */
export function createNameOffer(board: BoardOnScreen, { session }: ServedHere, life: Life): NameOffer {
  const { boards, boardId } = board;
  const { database, person, host } = boards;
  const id = `ui:name-offered:${person.pubkey}:${boardId}`;
  const known = host.ownName?.() ?? '';
  let isOpen = false;

  function failed(error: unknown): void {
    if (life.current()) console.warn('boards: a name is not settled:', error);
  }
  async function look(): Promise<void> {
    const answered = await database.read(['device'], ({ device }) => device.get(id));
    isOpen = !answered;
    if (life.current()) board.redraw();
  }
  async function answer(): Promise<void> {
    isOpen = false;
    board.redraw();
    await database.write(['device'], ({ device }) => device.put({ id }));
  }
  async function save(name: string): Promise<void> {
    await session.dispatch({ type: 'setMemberName', pubkey: person.pubkey, name } satisfies BoardCommand);
    boards.announce(NAME_SAVED);
    await answer();
  }

  look().catch(failed);
  return ({ localOnly, ended, closing, name, memberNames }) => {
    // a board without a name is still on its way here, and may bring the person's
    if (!isOpen || localOnly || ended || closing || !name || memberNames[person.pubkey]) return [];
    return [
      {
        id: 'own-name',
        text: 'Others on this board see a key in place of your name.',
        form: (
          <form
            class="with-button"
            onSubmit={(event) => {
              event.preventDefault();
              const typed = new FormData(event.currentTarget).get('name');
              if (typeof typed === 'string') save(typed).catch(failed);
            }}
          >
            <NameInput id="offered-name" name={known} label="Your name on this board" isRequired />
            <button type="submit">Use this name</button>
          </form>
        ),
        actions: [{ label: 'Not now', run: () => void answer().catch(failed) }],
      },
    ];
  };
}
