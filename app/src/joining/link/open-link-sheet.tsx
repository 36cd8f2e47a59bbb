import { useRef, useState } from 'preact/hooks';
import { PUBLIC_WEB_HOST } from '../../../../lib/config/endpoints.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';

/** Asks for a link. `open` takes what stands after its "#"; `diagnose` helps where links do not work. */
export function openLinkSheet(document: Document, open: (fragment: string) => void, diagnose: () => void): void {
  openSheet(document, {
    id: 'openLink',
    label: 'openLinkTitle',
    focus: '#url',
    closedBy: 'closerequest',
    view({ close }) {
      const submit = (fragment: string) => {
        close({ returnFocus: false });
        open(fragment);
      };
      return <OpenLinkForm submit={submit} diagnose={diagnose} close={close} />;
    },
  });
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

type OpenLinkFormProps = {
  readonly submit: (fragment: string) => void;
  readonly diagnose: () => void;
  readonly close: () => void;
};

function OpenLinkForm({ submit, diagnose, close }: OpenLinkFormProps) {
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
      <SheetPage
        id="openLinkTitle"
        title="Open an invite link"
        close={close}
        buttons={
          <>
            <button id="openLinkClose" type="button" onClick={close}>
              Cancel
            </button>
            <button id="openUrl" class="primary" type="submit">
              Open
            </button>
          </>
        }
      >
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
            <>
              <p id="linkError" class="error" role="alert">
                {problem}
              </p>
              <button id="linkDiagnostics" class="link-button" type="button" onClick={diagnose}>
                Run diagnostics
              </button>
            </>
          )}
        </div>
      </SheetPage>
    </form>
  );
}
