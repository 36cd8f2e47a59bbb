import { render } from 'preact';
import type { LengthNote } from './length-note.ts';

export type ComposerActions = { write(text: string): void; send(): void };

/** The box's text belongs to the composer, which writes it there: drawing never touches it. */
export function drawComposer(form: HTMLFormElement, note: LengthNote | null, { write, send }: ComposerActions): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, isComposing, shiftKey, altKey, ctrlKey, metaKey } = event;
    // while an input method is open, Enter chooses a word
    if (key !== 'Enter' || isComposing || shiftKey || altKey || ctrlKey || metaKey) return;
    event.preventDefault();
    // a held key is one press
    if (!event.repeat) send();
  };
  render(
    <>
      <textarea
        id="chatInput"
        rows={1}
        placeholder="Say something"
        aria-label="Message"
        aria-describedby={note ? 'chatInputLength' : undefined}
        dir="auto"
        onInput={(event) => write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {note && (
        <p id="chatInputLength" class={note.isTooLong ? 'length too-long' : 'length'}>
          {note.text}
        </p>
      )}
      <button class="primary" type="submit">
        Send
      </button>
    </>,
    form,
  );
}
