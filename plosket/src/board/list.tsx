import { useMemo } from 'preact/hooks';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections } from '../../../lib/ui/menu.tsx';
import { QuickAddForm } from './cards/quick-add.tsx';
import { CardTile } from './cards/tile.tsx';
import { type ColumnActions, NAME_FIELDS } from './list-actions.ts';
import { NameForm } from './list-form.tsx';
import type { ListWithHeld } from './moving/card-hand.ts';
import type { PartProps } from './page.ts';
import type { ShownList } from './shown-board.ts';

type ListProps = PartProps & { readonly columns: ColumnActions; readonly list: ListWithHeld };

export function BoardList({ page, shown, columns, list }: ListProps) {
  const { id, name, cards } = list;
  const { mayWrite } = shown;
  const { editing } = columns;
  const isRenamed = mayWrite && editing?.kind === 'rename-column' && editing.columnId === id;
  const heading = `column-${id}`;
  return (
    <li class="column" data-column-id={id} aria-labelledby={heading}>
      <div class="column-head">
        <h2 id={heading} class={isRenamed ? 'for-ears' : undefined} dir="auto">
          {name}
        </h2>
        {isRenamed ? (
          <NameForm
            drafts={page.drafts}
            place={{ boardId: shown.view.boardId, columnId: id, field: NAME_FIELDS['rename-column'] }}
            text={name}
            submit="Save"
            missing="Column name cannot be empty."
            keep={(next) => columns.renameColumn(id, next)}
            close={() => columns.edit(null)}
          />
        ) : (
          <span class="column-count" aria-hidden="true">
            {cards.length}
          </span>
        )}
        {mayWrite && !isRenamed && (
          <MenuButton
            id={`column-more-${id}`}
            class="icon-button column-more"
            label={`${name} column options`}
            sections={() => columnSections(page.shown().lists, id, columns)}
          >
            <Icon name="more" />
          </MenuButton>
        )}
      </div>
      <Cards page={page} shown={shown} list={list} />
      {mayWrite && <QuickAddForm page={page} shown={shown} list={list} />}
    </li>
  );
}

function Cards({ page, shown, list }: PartProps & { readonly list: ListWithHeld }) {
  const { labels, today, openCardId } = shown;
  const { cards, name, isDone, held } = list;
  const openHere = cards.some(({ id }) => id === openCardId) ? openCardId : null;
  // a board can have thousands of cards, and an edit touches one
  return useMemo(
    () => (
      <ul class="card-list" aria-label={name}>
        {cards.map((card) => (
          <CardTile
            key={card.id}
            page={page}
            card={card}
            isDone={isDone}
            labels={labels}
            today={today}
            isOpen={card.id === openHere}
            heldLook={card.id === held?.cardId ? held.look : null}
          />
        ))}
      </ul>
    ),
    [page, cards, name, isDone, labels, today, openHere, held],
  );
}

function columnSections(lists: readonly ShownList[], id: string, columns: ColumnActions): MenuSections {
  const place = lists.findIndex((list) => list.id === id);
  const isDone = lists[place]?.isDone === true;
  const isOnly = lists.length < 2;
  return [
    [
      { label: 'Rename', run: () => columns.edit({ kind: 'rename-column', columnId: id }) },
      ...(place > 0 ? [{ label: 'Move left', run: () => void columns.moveColumn(id, -1) }] : []),
      ...(place < lists.length - 1 ? [{ label: 'Move right', run: () => void columns.moveColumn(id, 1) }] : []),
      {
        label: 'Cards here count as done',
        checked: isDone,
        toggle: true,
        run: () => void columns.setColumnDone(id, !isDone),
      },
      {
        label: 'Delete column',
        danger: true,
        disabled: isOnly,
        ...(isOnly && { detail: 'A board needs at least one column.' }),
        run: () => void columns.deleteColumn(id),
      },
    ],
  ];
}
