import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { PageProps } from './pages.ts';

/** What the person is called on this board. */
export function NamePage({ pages: { board, own, isBusy, act } }: PageProps) {
  const person = board.boards.person.pubkey;
  const name = own.session.snapshot().memberNames[person] ?? '';

  function save(event: SubmitEvent): void {
    event.preventDefault();
    const next = new FormData(event.currentTarget as HTMLFormElement).get('name');
    if (typeof next !== 'string') return;
    act(async () => {
      await own.session.dispatch({ type: 'setMemberName', pubkey: person, name: next } satisfies BoardCommand);
      return 'Everybody on the board sees this name.';
    });
  }

  return (
    <form class="field" onSubmit={save}>
      <label for="board-own-name">Your name on this board</label>
      <div class="with-button">
        <input
          key={name}
          id="board-own-name"
          name="name"
          defaultValue={name}
          maxLength={80}
          autocomplete="off"
          dir="auto"
        />
        <button type="submit" disabled={isBusy}>
          Save
        </button>
      </div>
    </form>
  );
}
