/*
 * Draws one open board: a bar with its name and status, notices, and the lists with their cards.
 * Data flows down from `view`, which shownLists filters and sorts, and each edit goes back up as a
 * command through `run`. The screen's own state is one id, that of the board, list or card being
 * renamed, so only one name field is open at a time. The menus of lists and cards work out their
 * entries from the current order, and Card keeps its drawn row until something it shows has
 * changed.
 */
import { useMemo, useRef, useState } from 'preact/hooks';
import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { BoardStatus, BoardView, CardSnapshot, ReplacedChange } from '../../../lib/board/view.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections } from '../../../lib/ui/menu.tsx';
import { placeBeside, removeList, type ShownList, shownLists } from './board-moves.ts';
import { UNTITLED } from './list-view.tsx';
import { NameField } from './name-field.tsx';

export type BoardProps = {
  readonly view: BoardView;
  /** False while another window writes on the board. */
  readonly isOurs: boolean;
  /** Once somebody has asked for it. */
  readonly link: string | null;
  /** How the last press went. */
  readonly note: string;
  showBoards(): void;
  copyLink(): void;
  /** Tells whether the change is kept. */
  run(command: BoardCommand): Promise<boolean>;
  dismissReplaced(id: number): void;
};

/** What is being written anew, by its id. */
type Renaming = {
  readonly id: string | null;
  set(id: string | null): void;
};

const STATUS: Readonly<Record<BoardStatus, string>> = {
  saved: 'Saved on this device',
  saving: 'Saving…',
  held: 'This device cannot write on the board for now.',
  'read-only': 'This board can only be read.',
  error: 'Not saved',
};

/**
 * Shown when isOurs is false. The status line then says “Read-only” as well, unless a note takes
 * its place.
 */
const FOLLOWS = 'Another window of Quendle writes on this board. What changes there shows here.';

export function BoardScreen(props: BoardProps) {
  const { view, isOurs, link, note, showBoards, copyLink, run } = props;
  const [id, set] = useState<string | null>(null);
  // Only 'read-only' or another writing window takes the editing controls away. With 'held' or
  // 'error' they stay.
  const mayWrite = isOurs && view.status !== 'read-only';
  // The id is masked, not cleared: a name field goes away when another window takes the board, and
  // returns if this one may write again before the id is changed.
  const renaming = { id: mayWrite ? id : null, set };
  // The list objects are new on each render, but the card snapshots inside are passed on as they
  // are. Card's memo depends on that.
  const lists = shownLists(view);
  return (
    <div class="board">
      <header class="room-bar">
        <button class="icon-button" type="button" aria-label="All boards" title="All boards" onClick={showBoards}>
          <Icon name="back" />
        </button>
        <div class="room-names">
          {renaming.id === view.boardId ? (
            <NameField
              label="Name of the board"
              text={view.name}
              keep={(name) => run({ type: 'setName', name })}
              close={() => set(null)}
            />
          ) : (
            <h1 dir="auto" tabIndex={-1}>
              {view.name || UNTITLED}
            </h1>
          )}
          <p class="hint" role="status">
            {note || (isOurs ? STATUS[view.status] : 'Read-only')}
          </p>
        </div>
        {mayWrite && view.hasUndo && (
          <button type="button" onClick={() => void run({ type: 'undo' })}>
            Undo
          </button>
        )}
        <button class="with-icon" type="button" onClick={copyLink}>
          <Icon name="link" />
          Copy link
        </button>
        {mayWrite && (
          <button
            class="icon-button"
            type="button"
            aria-label="Rename board"
            title="Rename board"
            onClick={() => set(view.boardId)}
          >
            <Icon name="edit" />
          </button>
        )}
      </header>
      <div class="board-lines">
        {link && <input class="board-link" readOnly autocomplete="off" aria-label="Link to this board" value={link} />}
        {!isOurs && <p class="notice">{FOLLOWS}</p>}
        {view.error && (
          <p class="notice" role="alert">
            Your last change was not kept: {view.error}
          </p>
        )}
        {view.replaced.map((change) => (
          <Replaced key={change.id} change={change} {...props} />
        ))}
      </div>
      <div class="board-lists">
        {lists.map((list) => (
          <List key={list.id} list={list} lists={lists} mayWrite={mayWrite} renaming={renaming} run={run} />
        ))}
        {mayWrite && (
          <div class="board-column">
            <AddField label="Add a list" add={(name) => run({ type: 'addColumn', name })} />
          </div>
        )}
      </div>
    </div>
  );
}

type OnLists = {
  readonly lists: readonly ShownList[];
  readonly mayWrite: boolean;
  readonly renaming: Renaming;
  run(command: BoardCommand): Promise<boolean>;
};

function List({ list, ...board }: OnLists & { readonly list: ShownList }) {
  const { lists, mayWrite, renaming, run } = board;
  const { id, name, cards } = list;
  const heading = `list-${id}`;

  function sections(): MenuSections {
    // Builds no entry or one, so that it can be spread into the section. With lists A, B, C,
    // moving B right gives before C and after null, the end of the row. Moving A left gives no
    // place, and the entry is left out.
    const move = (label: string, step: 1 | -1) => {
      const place = placeBeside(lists, id, step);
      return place ? [{ label, run: () => void run({ type: 'reorderColumn', id, ...place }) }] : [];
    };
    // The only list left cannot be removed while it has cards, as they would go with it. Once it
    // is empty, the entry is offered again.
    const isLast = lists.length === 1 && cards.length > 0;
    return [
      [{ label: 'Rename', run: () => renaming.set(id) }],
      [...move('Move left', -1), ...move('Move right', 1)],
      isLast ? [] : [{ label: 'Remove list', danger: true, run: () => void run(removeList(list)) }],
    ];
  }

  return (
    <section class="board-column" aria-labelledby={heading}>
      <div class="board-column-head">
        {renaming.id === id && (
          <NameField
            label="Name of the list"
            text={name}
            keep={(next) => run({ type: 'renameColumn', id, name: next })}
            close={() => renaming.set(null)}
          />
        )}
        <h2 id={heading} dir="auto" tabIndex={-1} hidden={renaming.id === id}>
          {name}
        </h2>
        {mayWrite && (
          <MenuButton id={`menu-${id}`} class="icon-button" label={`List ${name}`} sections={sections}>
            <Icon name="more" />
          </MenuButton>
        )}
      </div>
      <ul>
        {cards.map((card) => (
          <Card key={card.id} card={card} list={list} {...board} />
        ))}
      </ul>
      {mayWrite && (
        <AddField label="Add a card" add={(title) => run({ type: 'createRecord', input: { status: id, title } })} />
      )}
    </section>
  );
}

type CardProps = OnLists & { readonly card: CardSnapshot; readonly list: ShownList };

function Card(props: CardProps) {
  const { card, mayWrite, renaming } = props;
  // A boolean and not the id itself, so that starting a rename rebuilds at most two rows: the one
  // that opens and the one that closes.
  const isRenamed = renaming.id === card.id;
  // The kept row holds handlers from the render that built it. They go through this ref, so a menu
  // used after other cards have moved works with today's order and lists, not with those of that
  // earlier render.
  const latest = useRef(props);
  latest.current = props;
  // a board can have thousands of cards, and an edit touches one
  return useMemo(
    () => (
      <li class="board-card">
        {isRenamed ? (
          <NameField
            label="Title of the card"
            text={card.title}
            keep={(title) => latest.current.run({ type: 'updateRecordFields', id: card.id, patch: { title } })}
            close={() => latest.current.renaming.set(null)}
          />
        ) : (
          <span dir="auto">{card.title}</span>
        )}
        {mayWrite && !isRenamed && (
          <MenuButton
            id={`menu-${card.id}`}
            class="icon-button"
            label={`Card ${card.title}`}
            sections={() => cardSections(latest.current)}
          >
            <Icon name="more" />
          </MenuButton>
        )}
      </li>
    ),
    [card, isRenamed, mayWrite],
  );
}

function cardSections({ card: { id }, list, lists, renaming, run }: CardProps): MenuSections {
  // Moves within the list are sent as moveRecord with the card's own list as the target. The first
  // card gets no “Move up” and the last no “Move down”.
  const step = (label: string, by: 1 | -1) => {
    const place = placeBeside(list.cards, id, by);
    return place ? [{ label, run: () => void run({ type: 'moveRecord', id, toColumn: list.id, ...place }) }] : [];
  };
  const others = lists.filter((each) => each.id !== list.id);
  return [
    [{ label: 'Rename', run: () => renaming.set(id) }],
    [...step('Move up', -1), ...step('Move down', 1)],
    others.map(({ id: toColumn, name }) => ({
      label: `Move to ${name}`,
      // Names no neighbours, so the position in the other list is left to whatever carries out the
      // command.
      run: () => void run({ type: 'moveRecord', id, toColumn, before: null, after: null }),
    })),
    [{ label: 'Remove card', danger: true, run: () => void run({ type: 'archiveRecord', id }) }],
  ];
}

/** Stays where it is after each one, so that the next can be written at once. */
const AddField = ({ label, add }: { readonly label: string; add(text: string): Promise<boolean> }) => (
  <form
    class="board-add"
    onSubmit={async (event) => {
      // Without this the browser would submit the form and load a page.
      event.preventDefault();
      // Taken before the await, because currentTarget is null once the event has been dispatched.
      // The name 'text' must match that of the input below.
      const field = event.currentTarget.elements.namedItem('text') as HTMLInputElement;
      const text = field.value.trim();
      if (!text) return;
      // the next one may be on its way before this one is kept
      field.value = '';
      // A refused text is put back, but only into a field that is still empty. If “Milk” is
      // refused while “Eggs” is being typed, “Eggs” stays.
      if (!(await add(text))) field.value ||= text;
    }}
  >
    <input name="text" aria-label={label} placeholder={label} autocomplete="off" dir="auto" />
  </form>
);

/**
 * A card's status is the id of its list, so people read “list” for it.
 */
const FIELDS: Readonly<Record<ReplacedChange['field'], string>> = {
  title: 'title',
  description: 'description',
  dueDate: 'due date',
  status: 'list',
};

/** Two people wrote the same at the same time. */
function Replaced({
  change,
  view,
  dismissReplaced,
}: Pick<BoardProps, 'view' | 'dismissReplaced'> & { readonly change: ReplacedChange }) {
  const { id, recordId, field, mine, theirs } = change;
  // Looks through all records, archived ones too, so a card that has left the screen still has its
  // title here. One that is not found shows as “”.
  const card = view.records.find((each) => each.id === recordId);
  const show = (value: unknown) => {
    // For a status the value is a column id, so the name of that list is shown. An id without a
    // column is shown as it stands, and null or undefined as “”.
    const list = field === 'status' && view.columns.find((column) => column.id === value);
    return `“${list ? list.name : (value ?? '')}”`;
  };
  return (
    <p class="notice board-replaced" role="alert">
      <span dir="auto">
        Somebody changed the {FIELDS[field]} of “{card?.title ?? ''}” to {show(theirs)} while you wrote {show(mine)}.
      </span>
      <button type="button" onClick={() => dismissReplaced(id)}>
        OK
      </button>
    </p>
  );
}
