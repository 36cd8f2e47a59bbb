/*
 * Draws a form with one field for an invitation. On submit the first link found in the text goes
 * to choose, which the parent provides; connecting is up to the parent.
 */
import { useRef } from 'preact/hooks';
import { firstLinkIn } from '../../../lib/links/text-links.ts';
import { pasteLinesApart } from '../../../lib/ui/paste-apart.ts';

type RoomChoiceProps = { readonly isBusy: boolean; choose(link: string): void };

const ABOUT =
  'Connect explicitly using the chosen room’s invitation. Connecting signs room admission and reveals your presence; it sends no card content. The invitation is not saved by Plosket.';

/** Asks for the room whose agents can be handed the card. */
export function RoomChoice({ isBusy, choose }: RoomChoiceProps) {
  // The text lives only in the input element and is read through this ref on submit, so typing
  // draws nothing anew.
  const field = useRef<HTMLInputElement>(null);
  const submit = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and load the page again.
    event.preventDefault();
    choose(firstLinkIn(field.current?.value ?? ''));
  };
  return (
    <form autocomplete="off" noValidate onSubmit={submit}>
      <p>{ABOUT}</p>
      <label class="field">
        Chosen room invitation
        <input ref={field} type="password" autocomplete="off" maxLength={32_768} onPaste={pasteLinesApart} />
      </label>
      <button class="primary" type="submit" disabled={isBusy}>
        Connect to the chosen room
      </button>
    </form>
  );
}
