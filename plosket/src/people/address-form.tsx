import { useState } from 'preact/hooks';

type AddressFormProps = {
  readonly id: string;
  readonly label: string;
  readonly hint: string;
  readonly button: string;
  readonly isOff: boolean;
  /** Stands in the field from the start. */
  readonly suggested?: string | undefined;
  /** Gives why the address was not taken, or null. */
  submit(address: string): Promise<string | null>;
};

/** The form for the address of a relay or a file server. */
export function AddressForm({ id, label, hint, button, isOff, suggested, submit }: AddressFormProps) {
  const [problem, setProblem] = useState<string | null>(null);

  async function take(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const field = form.querySelector('input');
    if (!field?.value.trim() || isOff) return;
    setProblem(null);
    const why = await submit(field.value.trim());
    setProblem(why);
    if (why === null) form.reset();
    field.focus({ preventScroll: true });
  }

  return (
    <form class="field" noValidate onSubmit={(event) => void take(event)}>
      <label for={id}>{label}</label>
      <div class="with-button">
        <input
          id={id}
          type="url"
          autocomplete="off"
          autocapitalize="off"
          spellcheck={false}
          defaultValue={suggested}
          aria-describedby={`${id}-hint ${id}-error`}
          aria-invalid={problem !== null}
        />
        <button type="submit" disabled={isOff}>
          {button}
        </button>
      </div>
      <p id={`${id}-hint`} class="hint">
        {hint}
      </p>
      <p id={`${id}-error`} class="error" role="alert">
        {problem}
      </p>
    </form>
  );
}
