import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { startOf } from '../../words/start-of.ts';
import { dueWords } from '../cards/tile-words.ts';
import { openCardAt } from '../open-at.ts';
import type { PartProps } from '../page.ts';
import { CardButton } from './card-button.tsx';

/** The cards of a table are drawn in groups of so many, as they come into sight: a board can have thousands. */
export const ROWS_AT_A_TIME = 40;

const HEADING_ROWS = 1;
/** The least height of a row, in the unit of the style sheet. */
const ROW_REM = 3;
/** Rows this near are drawn, before a person scrolls to them. */
const AHEAD_PIXELS = 1000;

type CardRowsProps = PartProps & {
  readonly cards: readonly CardSnapshot[];
  /** The number of cards above them. */
  readonly first: number;
  /** Whether they are drawn even when they are out of sight. */
  readonly isWanted: boolean;
};

/** Some of the table's cards, or an empty place of their height. */
export function CardRows({ page, shown, cards, first, isWanted }: CardRowsProps) {
  const group = useRef<HTMLTableSectionElement>(null);
  const [isNear, setNear] = useState(isWanted);
  const height = useRef(`${cards.length * ROW_REM}rem`);
  // they stay until they have been in sight and left it
  if (isWanted && !isNear) setNear(true);
  useLayoutEffect(() => {
    const element = group.current as HTMLElement;
    const observer = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, boundingClientRect } = entries.at(-1) as IntersectionObserverEntry;
        const isHeld = element.contains(element.ownerDocument.activeElement);
        if (!isIntersecting && !isHeld) height.current = `${boundingClientRect.height}px`;
        setNear(isIntersecting || isHeld);
      },
      { scrollMargin: `${AHEAD_PIXELS}px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <tbody ref={group} aria-hidden={isNear ? undefined : true}>
      {isNear ? (
        cards.map((card, index) => (
          <CardRow key={card.id} page={page} shown={shown} card={card} place={first + index} />
        ))
      ) : (
        <tr style={{ height: height.current }} />
      )}
    </tbody>
  );
}

type CardRowProps = PartProps & {
  readonly card: CardSnapshot;
  /** The number of cards above it. */
  readonly place: number;
};

function CardRow({ page, shown, card, place }: CardRowProps) {
  const { labels, members, today } = shown;
  const nameOf = (pubkey: string) => members.find((member) => member.pubkey === pubkey)?.name ?? pubkey;
  const people = card.assignees.map(nameOf).join(', ');
  const list = shown.lists.find(({ id }) => id === card.status);
  const column = list?.name ?? '';
  const isDone = list?.isDone === true;
  // an edit touches one card
  return useMemo(() => {
    const { id, title, dueDate, checklist } = card;
    const due = dueDate === null ? null : dueWords(dueDate, today, isDone);
    const dueText = due?.text ?? 'Set due date';
    const names = startOf(card.labels.flatMap((label) => labels.get(label)?.name ?? []).join(', '));
    return (
      <tr aria-rowindex={place + HEADING_ROWS + 1}>
        <th scope="row">
          <CardButton page={page} card={card} labels={labels} />
        </th>
        <td dir="auto">{startOf(column)}</td>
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
  }, [page, card, place, column, isDone, labels, people, today]);
}

const Missing = ({ text }: { readonly text: string }) => <span class="missing">{text}</span>;
