import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { PageProps } from './pages.ts';

export const NAME_SAVED = 'Everybody on the board sees this name.';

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
      return NAME_SAVED;
    });
  }

  return (
    <form class="field" onSubmit={save}>
      <label for="board-own-name">Your name on this board</label>
      <div class="with-button">
        <NameInput id="board-own-name" name={name} />
        <button type="submit" disabled={isBusy}>
          Save
        </button>
      </div>
    </form>
  );
}

type NameInputProps = {
  readonly id: string;
  /** What stands there until the person types. */
  readonly name: string;
  /** For a field without a label on screen. */
  readonly label?: string;
  readonly isRequired?: boolean;
};

export const NameInput = ({ id, name, label, isRequired = false }: NameInputProps) => (
  <input
    key={name}
    id={id}
    name="name"
    aria-label={label}
    placeholder={label && 'Your name'}
    defaultValue={name}
    required={isRequired}
    maxLength={80}
    autocomplete="off"
    dir="auto"
  />
);
