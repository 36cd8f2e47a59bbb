import { Icon } from '../../../lib/ui/icons.tsx';
import type { OwnBoard } from './own-boards.ts';

export const UNTITLED = 'Untitled board';

export type ListProps = {
  readonly boards: readonly OwnBoard[];
  /** What is being done, which takes its time. */
  readonly doing: string | null;
  readonly problem: string | null;
  /** Stands in the field for it. */
  readonly link: string;
  open(boardId: string): void;
  make(name: string): void;
  enter(link: string): void;
};

/** The boards that somebody has on this device, and the ways to more. */
export const BoardList = ({ boards, doing, problem, link, open, make, enter }: ListProps) => (
  <div class="board-list">
    <h1 tabIndex={-1}>Boards</h1>
    {boards.length > 0 ? (
      <ul class="rows">
        {boards.map(({ boardId, name }) => (
          <li key={boardId}>
            <button class="row" type="button" onClick={() => open(boardId)}>
              <span class="row-icon">
                <Icon name="board" />
              </span>
              <span class="row-title" dir="auto">
                {name || UNTITLED}
              </span>
            </button>
          </li>
        ))}
      </ul>
    ) : (
      <p class="hint">No boards on this device yet. Make one, or open the link that somebody has sent you.</p>
    )}
    <OneField label="Name of the new board" button="Make a board" isMain isBusy={doing !== null} done={make} />
    <OneField label="Link to a board" button="Open link" text={link} isBusy={doing !== null} done={enter} />
    <p class="hint" role="status">
      {doing}
    </p>
    {problem && (
      <p class="error" role="alert">
        {problem}
      </p>
    )}
  </div>
);

type OneFieldProps = {
  readonly label: string;
  readonly button: string;
  readonly text?: string;
  readonly isMain?: boolean;
  readonly isBusy: boolean;
  done(text: string): void;
};

const OneField = ({ label, button, text = '', isMain, isBusy, done }: OneFieldProps) => (
  <form
    class="field"
    onSubmit={(event) => {
      event.preventDefault();
      const written = new FormData(event.currentTarget).get('text');
      if (typeof written === 'string' && written.trim() && !isBusy) done(written.trim());
    }}
  >
    <label>
      <span class="label">{label}</span>
      <input key={text} name="text" defaultValue={text} autocomplete="off" required />
    </label>
    <button class={isMain ? 'primary' : undefined} type="submit" disabled={isBusy}>
      {button}
    </button>
  </form>
);
