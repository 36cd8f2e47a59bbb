/*
 * Draws one column: its heading or rename form, its menu, its cards and the form for a new card.
 * Three steps keep long lists cheap. `BoardList` reuses the whole card list while its inputs are
 * the same, `Cards` reuses the element of each unchanged card, and `useWhole` puts off all but the
 * first cards of a long list. The reuse goes by object identity, so a changed card or list must
 * arrive as a new object.
 */
import type { VNode } from 'preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { whenIdle } from '../../../lib/flow/when-idle.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections } from '../../../lib/ui/menu.tsx';
import { startOf } from '../words/start-of.ts';
import { QuickAddForm } from './cards/quick-add.tsx';
import { CardTile } from './cards/tile.tsx';
import { FIRST_DRAWN } from './first-cards.ts';
import { type ColumnActions, NAME_FIELDS } from './list-actions.ts';
import { NameForm } from './list-form.tsx';
import type { ListWithHeld } from './moving/card-hand.ts';
import type { BoardPage, PartProps } from './page.ts';
import type { ShownBoard, ShownList } from './shown-board.ts';

/** No window shows so many of one list. */
const MOST_IN_SIGHT = 60;
const LATEST_MS = 500;

type ListProps = PartProps & { readonly columns: ColumnActions; readonly list: ListWithHeld };

export function BoardList({ page, shown, columns, list }: ListProps) {
  const { id, name, cards } = list;
  const { mayWrite, labels, members, today, openCardId } = shown;
  // Null in a column that lacks the open card. Opening a card therefore redraws the cards of its
  // own column and leaves the others' memo intact.
  const openId = openCardId !== null && cards.some((card) => card.id === openCardId) ? openCardId : null;
  // Preact skips a subtree whose element is the same object. Whatever else `Cards` comes to need
  // must also join the dependencies, or it will show old values.
  const drawnCards = useMemo(
    () => <Cards page={page} list={list} labels={labels} members={members} today={today} openId={openId} />,
    [page, list, labels, members, today, openId],
  );
  const { editing } = columns;
  // The form also disappears when the right to write is lost, even while `editing` is still set.
  const isRenamed = mayWrite && editing?.kind === 'rename-column' && editing.columnId === id;
  const heading = `column-${id}`;
  return (
    <li class="column" data-column-id={id} aria-labelledby={heading}>
      <div class="column-head">
        <h2 id={heading} class={isRenamed ? 'for-ears' : undefined} dir="auto">
          {startOf(name)}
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
            {countOf(list)}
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
      {drawnCards}
      {mayWrite && <QuickAddForm page={page} shown={shown} list={list} />}
    </li>
  );
}

type CardsProps = Pick<ShownBoard, 'labels' | 'members' | 'today'> & {
  readonly page: BoardPage;
  readonly list: ListWithHeld;
  /** The open card, if it is one of these. */
  readonly openId: string | null;
};

function Cards({ page, list, labels, members, today, openId }: CardsProps) {
  const { cards, name, isDone, held } = list;
  // a list can have hundreds, and an edit touches one: nothing is compared where the element is the same
  const drawn = useMemo(() => new WeakMap<CardSnapshot, VNode>(), [isDone, labels, members, today]);

  // Reuses a tile only while the card is neither open nor held, because those two states are not
  // part of the cache key. The plain element stays cached meanwhile and serves again once the card
  // is closed or released.
  function tile(card: CardSnapshot): VNode {
    const { id } = card;
    const isOpen = id === openId;
    // The look can be null while the card is still held, after it has landed. It then counts as
    // plain.
    const heldLook = id === held?.cardId ? held.look : null;
    const isPlain = !isOpen && !heldLook;
    const known = isPlain && drawn.get(card);
    if (known) return known;
    const made = (
      <CardTile
        key={id}
        page={page}
        card={card}
        isDone={isDone}
        labels={labels}
        members={members}
        today={today}
        isOpen={isOpen}
        heldLook={heldLook}
      />
    );
    if (isPlain) drawn.set(card, made);
    return made;
  }

  // Unread cards count too, so a list is long before all of it has arrived: 20 cards here and 50
  // unread make 70, which is over 60. Exactly 60 is still short.
  const isLong = countOf(list) > MOST_IN_SIGHT;
  const isWhole = useWhole({ isShort: !isLong, isRead: !list.unread });
  return (
    <ul class={isLong ? 'card-list is-long' : 'card-list'} aria-label={name}>
      {(isWhole ? cards : cards.slice(0, FIRST_DRAWN)).map(tile)}
    </ul>
  );
}

const countOf = ({ cards, unread = 0 }: ShownList) => cards.length + unread;

/** Shows the first cards of a board before thousands of others are drawn. */
function useWhole({ isShort, isRead }: { readonly isShort: boolean; readonly isRead: boolean }): boolean {
  // `isShort` matters only at the first drawing. Once whole, a list stays whole, even if it later
  // grows past the limit.
  const [isWhole, setWhole] = useState(isShort);
  useEffect(() => {
    // A long list shows only its first cards until nothing is unread, and then waits for an idle
    // moment.
    if (isWhole || !isRead) return;
    // What `whenIdle` returns becomes the cleanup of the effect, run on unmount or when a
    // dependency changes.
    return whenIdle(() => setWhole(true), LATEST_MS);
  }, [isWhole, isRead]);
  return isWhole;
}

/**
 * Built from the lists passed in at the call, so the moves on offer fit the order at that time. Of
 * three columns, the one at place 0 gets no "Move left" and the one at place 2 no "Move right".
 */
function columnSections(lists: readonly ShownList[], id: string, columns: ColumnActions): MenuSections {
  const place = lists.findIndex((list) => list.id === id);
  const isDone = lists[place]?.isDone === true;
  // The same limit as in `deleteColumn`, which checks it again for itself.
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
        // Asks for the opposite of the state these sections were built with, not of the state at
        // the click.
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
