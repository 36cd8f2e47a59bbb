import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { draft } from '../../../../lib/ui/draft.ts';

type NameFormProps = {
  /** Of the field. */
  readonly id: string;
  readonly label: string;
  readonly name: string;
  /** What to say when there is none. */
  readonly missing: string;
  /** Gives what to say then. */
  save(name: string): Promise<string>;
  /** Takes back what was chosen before, in the words of its button. Gives what to say then. */
  readonly takeBack?: { readonly label: string; run(): string } | null;
};

/** Where something or somebody is given another name. */
export function NameForm({ id, label, name: before, missing, save, takeBack }: NameFormProps) {
  const field = useRef<HTMLInputElement | null>(null);
  const [answer, setAnswer] = useState({ text: '', isProblem: false });
  const [isBusy, setBusy] = useState(false);

  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    const name = sanitiseDisplayName(field.current?.value);
    if (isBusy || name === before) return;
    if (!name) {
      setAnswer({ text: missing, isProblem: true });
      return field.current?.focus();
    }
    setBusy(true);
    try {
      setAnswer({ text: await save(name), isProblem: false });
    } catch (error) {
      setAnswer({ text: messageOf(error), isProblem: true });
    }
    setBusy(false);
  };

  function reset(run: () => string): void {
    try {
      setAnswer({ text: run(), isProblem: false });
    } catch (error) {
      setAnswer({ text: messageOf(error), isProblem: true });
    }
    // the button goes
    field.current?.focus();
  }

  return (
    <form class="field" noValidate autocomplete="off" onSubmit={submit}>
      <label for={id}>{label}</label>
      <div class="with-button">
        <input
          id={id}
          ref={(element) => {
            field.current = element;
            draft(before)(element);
          }}
          dir="auto"
          aria-invalid={answer.isProblem}
          aria-describedby={`${id}Status`}
          onInput={() => setAnswer({ text: '', isProblem: false })}
        />
        <button type="submit" disabled={isBusy}>
          Save
        </button>
      </div>
      <p id={`${id}Status`} class={answer.isProblem ? 'error' : 'hint'} role="status">
        {answer.text}
      </p>
      {takeBack && (
        <div>
          <button id={`${id}Reset`} class="link-button" type="button" onClick={() => reset(takeBack.run)}>
            {takeBack.label}
          </button>
        </div>
      )}
    </form>
  );
}
