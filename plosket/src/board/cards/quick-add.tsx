import { useRef, useState } from 'preact/hooks';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { formatDueDate } from '../../words/dates.ts';
import { wordsOf } from '../../words/due-date.ts';
import { parseQuickAdd, type QuickAdd } from '../../words/quick-add.ts';
import { type DraftPlace, draftField } from '../drafts.ts';
import { FieldError } from '../field-error.tsx';
import type { PartProps } from '../page.ts';
import { refusalText } from '../refusals.ts';
import type { ShownBoard, ShownList } from '../shown-board.ts';

const LONGEST_LINE = 500;

/** What of the line is to be taken as it stands. */
type Declined = { readonly date: string; readonly tokens: readonly string[] };

const NOTHING: Declined = { date: '', tokens: [] };

/** The line below a column's cards, which makes the next one. */
export function QuickAddForm({ page, shown, list }: PartProps & { readonly list: ShownList }) {
  const { drafts, board } = page;
  const [declined, setDeclined] = useState(NOTHING);
  const [problem, setProblem] = useState('');
  const [, drawAgain] = useState({});
  const field = useRef<HTMLInputElement>(null);
  const place: DraftPlace = { boardId: board.boardId, columnId: list.id, field: 'New card' };
  const { onInput } = draftField(drafts, place);
  /** The words of a card that is being stored. The draft has them until then, or until the next card is written in the free field. */
  const leaving = useRef<string | null>(null);
  const typed = () => (leaving.current === null ? (drafts.at(place)?.typed ?? '') : '');
  const line = typed();

  /** The date is read, unless the very words of it were declined. */
  function understand(text: string, { members, labels }: ShownBoard, { date, tokens }: Declined): QuickAdd {
    const live = [...labels.values()].filter(({ archived }) => !archived);
    const today = new Date(page.options.clock.nowMs());
    const options = { today, members, labels: live, ignoreTokens: tokens };
    const read = parseQuickAdd(text, options);
    return date && read.dateToken === date ? parseQuickAdd(text, { ...options, ignoreDate: true }) : read;
  }

  function write(text: string): void {
    leaving.current = null;
    drafts.type(place, text, '');
    drawAgain({});
  }

  async function add(event: Event): Promise<void> {
    event.preventDefault();
    const text = typed().trim();
    const { title, dueDate, assignees, labelIds, newLabels } = understand(text, page.shown(), declined);
    field.current?.focus();
    if (!title) {
      setProblem(text ? 'Give the card a title.' : 'Enter card text.');
      return;
    }
    setProblem('');
    setDeclined(NOTHING);
    leaving.current = text;
    drawAgain({});
    try {
      const input = { status: list.id, title, dueDate, assignees, labels: labelIds };
      await page.send({ type: 'quickCreateRecord', input, newLabels });
      if (leaving.current === text) write('');
      page.say(`Added ${title} to ${list.name}.`);
    } catch (error) {
      write([text, typed()].filter(Boolean).join(' '));
      setDeclined(declined);
      setProblem(refusalText(error));
    }
  }

  function decline(next: Partial<Declined>): void {
    setDeclined({ ...declined, ...next });
    field.current?.focus();
  }

  const id = `new-card-${list.id}`;
  return (
    <form class="quick-add-form" noValidate autocomplete="off" onSubmit={add}>
      <Icon name="plus" />
      <input
        ref={(element) => {
          field.current = element;
          // writing even the same text again would move the selection
          if (element && element.value !== line) element.value = line;
        }}
        aria-label={`Add a card to ${list.name}`}
        aria-invalid={problem !== ''}
        aria-describedby={id}
        placeholder="Add a card"
        maxLength={LONGEST_LINE}
        enterkeyhint="done"
        dir="auto"
        onInput={(event) => {
          leaving.current = null;
          onInput(event);
          setProblem('');
          drawAgain({});
        }}
      />
      {line.trim() && (
        <>
          <Understood line={line} shown={shown} card={understand(line, shown, declined)}>
            {(text, words, isDate) => (
              <button
                key={words}
                class="understood"
                type="button"
                aria-label={`${text}. Don’t parse ${words}`}
                onClick={() => decline(isDate ? { date: words } : { tokens: [...declined.tokens, words] })}
              >
                <span dir="auto">{text}</span>
                <Icon name="close" />
              </button>
            )}
          </Understood>
          <button class="primary" type="submit">
            Add
          </button>
        </>
      )}
      <FieldError id={id} text={problem} />
    </form>
  );
}

type UnderstoodProps = {
  readonly line: string;
  readonly shown: ShownBoard;
  readonly card: QuickAdd;
  /** Draws what was understood of which words. */
  readonly children: (text: string, words: string, isDate: boolean) => preact.JSX.Element;
};

function Understood({ line, shown: { members, labels }, card, children: chip }: UnderstoodProps) {
  const { dueDate, dateToken, assignees, labelIds, newLabels, ambiguousMembers } = card;
  const words = wordsOf(line);
  const people = assignees.map((pubkey) => members.find((member) => member.pubkey === pubkey)?.name ?? pubkey);
  const wordOf = (name: string) =>
    words.find((word) => word.length > 1 && word[0] === '@' && startsWith(name, word.slice(1))) ?? `@${name}`;
  const names = [...labelIds.map((id) => labels.get(id)?.name ?? id), ...newLabels];
  const tagOf = (name: string) => words.find((word) => word.toLowerCase() === `#${name}`.toLowerCase()) ?? `#${name}`;
  return (
    <fieldset class="quick-add-preview" aria-label="Quick add preview">
      {dueDate && dateToken && chip(`Due ${formatDueDate(dueDate) ?? dueDate}`, dateToken, true)}
      {people.map((name) => chip(name, wordOf(name), false))}
      {names.map((name) => chip(`#${name}`, tagOf(name), false))}
      {ambiguousMembers.map(({ token, count }) => (
        <span key={token} class="hint">
          {token}: {count} people match
        </span>
      ))}
    </fieldset>
  );
}

const startsWith = (name: string, start: string) => name.toLowerCase().startsWith(start.toLowerCase());
