import { useRef, useState } from 'preact/hooks';
import { type DraftPlace, type Drafts, draftField } from './drafts.ts';
import { FieldError } from './field-error.tsx';
import { refusalText } from './refusals.ts';

type NameFormProps = {
  readonly drafts: Drafts;
  /** The place of the draft. It also names the field. */
  readonly place: DraftPlace;
  /** What it is called now. */
  readonly text: string;
  readonly submit: string;
  /** The sentence about a name of spaces alone. */
  readonly missing: string;
  /** Rejects when the name is not kept. */
  keep(name: string): Promise<unknown>;
  close(): void;
};

const LONGEST_NAME = 120;

/** Stands in place of a name that is written anew, or of one to come. */
export function NameForm({ drafts, place, text, submit, missing, keep, close }: NameFormProps) {
  const [problem, setProblem] = useState('');
  const [isBusy, setBusy] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const id = `name-${place.columnId ?? place.boardId}`;
  const { ref, onInput } = draftField(drafts, place, text);

  function cancel(): void {
    drafts.forget(place);
    close();
  }

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    const name = field.current?.value.trim() ?? '';
    if (!name) {
      setProblem(missing);
      field.current?.focus();
      return;
    }
    setProblem('');
    setBusy(true);
    try {
      await keep(name);
      drafts.forget(place);
    } catch (error) {
      setProblem(refusalText(error));
      field.current?.focus();
    }
    setBusy(false);
  }

  return (
    <form
      class="name-form"
      noValidate
      autocomplete="off"
      onSubmit={save}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.isComposing) return;
        event.stopPropagation();
        cancel();
      }}
    >
      <input
        ref={(element) => {
          field.current = element;
          ref(element);
        }}
        aria-label={place.field}
        aria-invalid={problem !== ''}
        aria-describedby={id}
        maxLength={LONGEST_NAME}
        dir="auto"
        onInput={(event) => {
          onInput(event);
          setProblem('');
        }}
      />
      <button class="primary" type="submit" aria-disabled={isBusy}>
        {submit}
      </button>
      <button type="button" onClick={cancel}>
        Cancel
      </button>
      <FieldError id={id} text={problem} />
    </form>
  );
}
