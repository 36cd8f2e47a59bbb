import { render } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { PUBLIC_WEB_HOST } from '../../../../lib/config/endpoints.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { OPENS_ROOM, openSheet, returnFocusOf } from '../../../../lib/ui/sheet-focus.ts';

export type OpenLinkSheetNeeds = {
  /** `openLink` of the page's own markup. */
  readonly dialog: HTMLDialogElement;
  /** Takes what stands after the "#" of the link. */
  open(fragment: string): void;
};

/** Gives what opens the sheet. */
export function createOpenLinkSheet({ dialog, open }: OpenLinkSheetNeeds): () => void {
  // The link lets anybody in, so it does not stay on the page.
  dialog.addEventListener('close', () => render(null, dialog));
  returnFocusOf(dialog);
  const submit = (fragment: string) => {
    dialog.close(OPENS_ROOM);
    open(fragment);
  };
  return () => {
    if (!dialog.open) render(<OpenLinkForm submit={submit} close={() => dialog.close()} />, dialog);
    openSheet(dialog, '#url');
  };
}

const EMPTY = 'Paste the invite link you were sent.';
const NOT_WHOLE = 'That is not a whole invite link. Copy all of it, including the part after #, and try again.';

/** Any web address will do: the room stands in the part after the "#" alone. */
function fragmentOf(text: string): string | null {
  try {
    parseRoomLink(text);
  } catch {
    return null;
  }
  const { protocol, hash } = new URL(text);
  return /^https?:$/.test(protocol) ? hash.slice(1) : null;
}

type OpenLinkFormProps = { readonly submit: (fragment: string) => void; readonly close: () => void };

function OpenLinkForm({ submit, close }: OpenLinkFormProps) {
  const field = useRef<HTMLInputElement>(null);
  const [problem, setProblem] = useState<string | null>(null);

  const onSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const text = field.current?.value.trim() ?? '';
    const fragment = fragmentOf(text);
    if (fragment) return submit(fragment);
    setProblem(text ? NOT_WHOLE : EMPTY);
    field.current?.focus();
  };

  return (
    <form autocomplete="off" noValidate onSubmit={onSubmit}>
      <h2 id="openLinkTitle">Open an invite link</h2>
      <div class="field">
        <label for="url">Invite link</label>
        <input
          id="url"
          ref={field}
          type="url"
          spellcheck={false}
          placeholder={`https://${PUBLIC_WEB_HOST}/#…`}
          aria-invalid={problem !== null}
          aria-describedby="linkError"
          onInput={() => setProblem(null)}
        />
        {problem !== null && (
          <p id="linkError" class="error" role="alert">
            {problem}
          </p>
        )}
      </div>
      <div class="sheet-buttons">
        <button id="openLinkClose" type="button" onClick={close}>
          Cancel
        </button>
        <button id="openUrl" class="primary" type="submit">
          Open
        </button>
      </div>
    </form>
  );
}
