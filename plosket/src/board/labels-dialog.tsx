import { useRef, useState } from 'preact/hooks';
import { editFailureText } from '../../../lib/board/document/edit-size.ts';
import { cardLabels, PAPERS, paperOfLabel } from '../../../lib/board/document/papers.ts';
import type { LabelSnapshot } from '../../../lib/board/view.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { hasDialog } from '../appearance/shortcuts.ts';
import { draftField } from './drafts.ts';
import { FieldError } from './field-error.tsx';
import type { BoardPage } from './page.ts';

const LONGEST_NAME = 60;

/** Shows names and colours of the board's labels. Unsaved names stay, even when the dialog closes. */
export function openLabels(page: BoardPage): void {
  const { ownerDocument: document } = page.root;
  if (hasDialog(document)) return;
  openSheet(document, {
    id: 'boardLabels',
    label: 'boardLabelsTitle',
    focus: '.sheet-head button',
    closedBy: 'closerequest',
    life: page,
    view({ close, redraw, onClose }) {
      // sorted by name once: a form that moved would lose the focus
      const order = new Map(liveLabels(page).map(({ id }, place) => [id, place]));
      const placeOf = ({ id }: LabelSnapshot) => order.get(id) ?? order.size;
      onClose(page.board.subscribe(redraw));
      return () => (
        <SheetPage id="boardLabelsTitle" title="Labels" close={() => close()}>
          {liveLabels(page)
            .toSorted((a, b) => placeOf(a) - placeOf(b))
            .map((label) => (
              <LabelForm key={label.id} page={page} label={label} />
            ))}
          <LabelForm key="" page={page} label={null} />
        </SheetPage>
      );
    },
  });
}

function liveLabels(page: BoardPage): readonly LabelSnapshot[] {
  const { labels } = page.shown();
  return cardLabels({ labels: [...labels.keys()] }, labels);
}

type LabelFormProps = {
  readonly page: BoardPage;
  /** Null for the next one. */
  readonly label: LabelSnapshot | null;
};

function LabelForm({ page, label }: LabelFormProps) {
  const { drafts, board, send } = page;
  const [problem, setProblem] = useState('');
  /** Null: as the board has it. */
  const [chosen, setChosen] = useState<string | null>(null);
  const isBusy = useRef(false);
  const field = useRef<HTMLInputElement>(null);
  const place = { boardId: board.boardId, field: label ? `Label ${label.id}` : 'New board label' };
  const { ref, onInput } = draftField(drafts, place, label?.name);
  const stored = label ? PAPERS[paperOfLabel(label.color)].label : PAPERS.blue.label;
  const id = `label-${label?.id ?? 'new'}`;

  async function work(change: () => Promise<unknown>, failure: string): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setProblem('');
    try {
      await change();
    } catch (error) {
      setProblem(editFailureText(error, failure));
    }
    isBusy.current = false;
  }

  function save(event: Event): void {
    event.preventDefault();
    const typed = field.current?.value ?? '';
    const name = typed.trim();
    if (!name) {
      setProblem('Enter a label name.');
      field.current?.focus();
      return;
    }
    const color = chosen ?? stored;
    void work(async () => {
      await send(label ? { type: 'updateLabel', id: label.id, name, color } : { type: 'addLabel', name, color });
      // what was written meanwhile is the next name
      if ((drafts.at(place)?.typed ?? typed) === typed) drafts.forget(place);
      setChosen((now) => (now === chosen ? null : now));
    }, 'The label could not be saved. Try again.');
  }

  return (
    <form class="label-form" noValidate onSubmit={save}>
      <input
        ref={(element) => {
          field.current = element;
          ref(element);
        }}
        aria-label={label ? `Label name: ${label.name}` : 'New label'}
        aria-invalid={problem !== ''}
        aria-describedby={id}
        placeholder="New label"
        maxLength={LONGEST_NAME}
        autocomplete="off"
        dir="auto"
        onInput={(event) => {
          onInput(event);
          setProblem('');
        }}
      />
      <select
        class="paper"
        data-paper={paperOfLabel(chosen ?? stored)}
        aria-label={label ? `Colour for ${label.name}` : 'New label colour'}
        value={chosen ?? stored}
        onChange={({ currentTarget }) => setChosen(currentTarget.value)}
      >
        {Object.values(PAPERS).map(({ name, label: color }) => (
          <option key={color} value={color}>
            {name}
          </option>
        ))}
      </select>
      <button type="submit">{label ? 'Save label' : 'Add label'}</button>
      {label && (
        <button
          type="button"
          aria-label={`Remove label ${label.name}`}
          onClick={() =>
            void work(async () => {
              await send({ type: 'archiveLabel', id: label.id });
              drafts.forget(place);
            }, 'The label could not be removed. Try again.')
          }
        >
          Remove label
        </button>
      )}
      <FieldError id={id} text={problem} />
    </form>
  );
}
