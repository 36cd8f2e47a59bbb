/*
 * Lays out the whole board: header, notices and filter line, then either the columns or the
 * planning view, then the open card. The strip of lists and the columns share one reference to the
 * element that holds the columns. Each drawing of the columns follows a fixed order: the moves
 * arrange the lists, they look at the element as it stood before, the lists are drawn, and then
 * the function that the moves returned is called.
 */
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Icon } from '../../../lib/ui/icons.tsx';
import { OpenCard } from './card/open-card.tsx';
import { handleCardKeys, keepTabStop, moveTabStop } from './cards/card-keys.ts';
import { BoardHeader } from './header.tsx';
import { BoardList } from './list.tsx';
import { type ColumnActions, NAME_FIELDS } from './list-actions.ts';
import { NameForm } from './list-form.tsx';
import { ListStrip } from './list-strip.tsx';
import { createCardMoves } from './moving/moves.ts';
import { BoardNotices } from './notices.tsx';
import type { PartProps } from './page.ts';
import { FilterLine, PlanningView } from './planning/planning-view.tsx';

/**
 * Given to the section as its description, so it is there for screen readers and not in sight.
 */
const KEYS = 'Arrow keys move between cards. Enter opens. Space picks a card up to move it.';

type ScreenProps = PartProps & {
  readonly columns: ColumnActions;
  /** Why the last change was not kept. */
  readonly problem: string | null;
};

export function BoardScreen({ page, shown, columns, problem }: ScreenProps) {
  // Made here because the strip and the columns stand side by side and both need it. It is null
  // before the columns are first drawn, and while the planning view is shown.
  const area = useRef<HTMLUListElement>(null);
  return (
    <section class="board" aria-label="Board" aria-description={KEYS}>
      <BoardHeader page={page} shown={shown} columns={columns} />
      <BoardNotices page={page} shown={shown} problem={problem} />
      <FilterLine page={page} shown={shown} />
      {page.choice.now.view === 'board' ? (
        <>
          <ListStrip page={page} shown={shown} area={area} />
          <Columns page={page} shown={shown} columns={columns} area={area} />
        </>
      ) : (
        <PlanningView page={page} shown={shown} />
      )}
      <OpenCard page={page} shown={shown} />
    </section>
  );
}

type ColumnsProps = PartProps & {
  /**
   * What can be done to columns, and which one is being edited. The lists themselves come from
   * shown.
   */
  readonly columns: ColumnActions;
  readonly area: { current: HTMLUListElement | null };
};

function Columns({ page, shown, columns, area }: ColumnsProps) {
  // Made by a function, so that one object lasts as long as this component does. A plain call
  // would make new moves at each drawing, and what they remember would be lost.
  const [moves] = useState(() => createCardMoves(page));
  const lists = moves.arrange(shown.lists);
  // Called before the new lists are in the document: area.current still holds the former drawing,
  // or null the first time.
  const afterDrawing = moves.watch(area.current, lists);
  // Without a list of dependencies on purpose: afterDrawing belongs to this one drawing, and cards
  // that came or went can change which one the Tab key should reach.
  useLayoutEffect(() => {
    if (area.current) keepTabStop(area.current);
    afterDrawing();
  });
  // Runs after the element exists, and again only for other moves or another reference. What
  // attach returns goes to the hook as its clean-up.
  useLayoutEffect(() => (area.current ? moves.attach(area.current) : undefined), [moves, area]);
  return (
    <ul
      ref={area}
      class="board-columns"
      aria-label="Columns and their cards"
      onFocusIn={moveTabStop}
      onKeyDown={(event) => handleCardKeys(event, page)}
    >
      {lists.map((list) => (
        <BoardList key={list.id} page={page} shown={shown} columns={columns} list={list} />
      ))}
      {shown.mayWrite && (
        <li class="add-column-slot">
          {columns.editing?.kind === 'add-column' ? (
            <NameForm
              drafts={page.drafts}
              place={{ boardId: shown.view.boardId, field: NAME_FIELDS['add-column'] }}
              text=""
              submit="Add"
              missing="Give the column a name."
              keep={columns.addColumn}
              close={() => columns.edit(null)}
            />
          ) : (
            <button
              class="icon-button add-column"
              type="button"
              aria-label="Add column"
              title="Add column"
              onClick={() => columns.edit({ kind: 'add-column' })}
            >
              <Icon name="plus" />
            </button>
          )}
        </li>
      )}
    </ul>
  );
}
