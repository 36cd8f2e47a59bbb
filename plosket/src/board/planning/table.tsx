import { useMemo } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { dueWords } from '../cards/tile-words.ts';
import { openCardAt } from '../open-at.ts';
import type { PartProps } from '../page.ts';
import type { ShownList } from '../shown-board.ts';
import { CARD_SORTS, type ViewChoice } from '../view-choice.ts';
import { CardButton } from './card-button.tsx';
import { sortCards } from './sort.ts';

const SORT_NAMES: Readonly<Record<ViewChoice['sort'], string>> = {
  board: 'Board order',
  title: 'Title',
  due: 'Due date',
};

const HEADINGS = ['Title', 'Status', 'Assigned to', 'Labels', 'Due date', 'Checklist'] as const;

export function CardsTable({ page, shown }: PartProps) {
  const { lists } = shown;
  const { sort } = page.choice.now;
  const cards = sortCards(lists, sort);
  const byId = new Map(lists.map((list) => [list.id, list]));

  return (
    <section class="cards-table" aria-label="Cards table">
      <label class="cards-sort">
        Sort cards
        <select
          value={sort}
          onChange={({ currentTarget }) => {
            page.choice.choose({ sort: currentTarget.value as ViewChoice['sort'] });
            page.redraw();
          }}
        >
          {CARD_SORTS.map((each) => (
            <option key={each} value={each}>
              {SORT_NAMES[each]}
            </option>
          ))}
        </select>
      </label>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys scroll it */}
      <section class="cards-scroll" aria-label="Scroll cards table" tabIndex={0}>
        <table>
          <caption>
            {cards.length} {cards.length === 1 ? 'card' : 'cards'}. Open a card to edit its fields.
          </caption>
          <thead>
            <tr>
              {HEADINGS.map((heading) => (
                <th key={heading} scope="col">
                  {heading}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {cards.map((card) => (
              <CardRow key={card.id} page={page} shown={shown} card={card} list={byId.get(card.status)} />
            ))}
          </tbody>
        </table>
      </section>
    </section>
  );
}

type CardRowProps = PartProps & { readonly card: CardSnapshot; readonly list: ShownList | undefined };

function CardRow({ page, shown, card, list }: CardRowProps) {
  const { labels, members, today } = shown;
  const nameOf = (pubkey: string) => members.find((member) => member.pubkey === pubkey)?.name ?? pubkey;
  const people = card.assignees.map(nameOf).join(', ');
  const column = list?.name ?? '';
  const isDone = list?.isDone === true;
  // a board can have thousands of cards, and an edit touches one
  return useMemo(() => {
    const { id, title, dueDate, checklist } = card;
    const due = dueDate === null ? null : dueWords(dueDate, today, isDone);
    const dueText = due?.text ?? 'Set due date';
    const names = card.labels.flatMap((label) => labels.get(label)?.name ?? []).join(', ');
    return (
      <tr>
        <th scope="row">
          <CardButton page={page} card={card} labels={labels} />
        </th>
        <td dir="auto">{column}</td>
        <td dir="auto">{people || <Missing text="Unassigned" />}</td>
        <td dir="auto">{names || <Missing text="None" />}</td>
        <td>
          <button
            class={due?.look ?? (due ? undefined : 'missing')}
            type="button"
            aria-label={`${dueText}. Edit due date for ${title}`}
            onClick={() => openCardAt(page, id, 'due')}
          >
            {dueText}
          </button>
        </td>
        <td>
          {checklist.length > 0 ? (
            `${checklist.filter(({ done }) => done).length}/${checklist.length}`
          ) : (
            <Missing text="None" />
          )}
        </td>
      </tr>
    );
  }, [page, card, column, isDone, labels, people, today]);
}

const Missing = ({ text }: { readonly text: string }) => <span class="missing">{text}</span>;
