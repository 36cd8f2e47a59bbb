/*
 * Asks for an invite link in a sheet and passes it to whatever can open it. On submit the form
 * gives its text to open, which takes the links out of it, rewrites each with keptLink and looks
 * for an opener. The first link that has one wins: the sheet closes, then the opener runs.
 * Otherwise a sentence comes back, and the form shows it beside the field.
 */
import { useRef, useState } from 'preact/hooks';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { NEEDS_NEWER_VERSION, needsNewerVersion, readLink } from '../../../../lib/home-node/any-link.ts';
import { keptLink } from '../../../../lib/links/own-links.ts';
import { linksIn } from '../../../../lib/links/text-links.ts';
import { pasteLinesApart } from '../../../../lib/ui/paste-apart.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { openMeetingSheet } from '../invite/weekly/meeting-sheet.tsx';
import { readWeeklyLink } from '../invite/weekly/weekly-link.ts';

export type OpenLinkNeeds = {
  readonly clock: Pick<Clock, 'nowMs'>;
  /** Takes what stands after the "#" of a link to a room. */
  openRoom(fragment: string): void;
  /** Gives what opens a link to a board, a contact card or a meeting code. Null for any other. */
  openerOf(link: string): (() => void) | null;
  /** Helps where links do not work. */
  diagnose(): void;
};

/** Asks for a link of any kind. It may stand in a longer text. */
export function openLinkSheet(document: Document, needs: OpenLinkNeeds): void {
  openSheet(document, {
    id: 'openLink',
    label: 'openLinkTitle',
    focus: '#url',
    closedBy: 'closerequest',
    view({ close }) {
      // Gives a function instead of opening at once, so that open can look through all the links
      // first and close the sheet before anything starts. A room is tried first, then a weekly
      // meeting, and only then what the caller knows.
      const openerOf = (link: string): (() => void) | null => {
        const fragment = fragmentOf(link);
        if (fragment) return () => needs.openRoom(fragment);
        const meeting = readWeeklyLink(link);
        if (meeting) return () => openMeetingSheet(document, meeting, needs.clock.nowMs(), needs.openRoom);
        return needs.openerOf(link);
      };
      const open = (text: string): string | null => {
        const links = linksIn(text).map((link) => keptLink(link));
        const opener = links.map(openerOf).find((each) => each !== null);
        // The newer version is mentioned only when no link in the text can be opened: one link
        // that works beside one from a later version is simply opened. A text without any link
        // gives an empty list and so ends at NOT_WHOLE.
        if (!opener) return links.some(needsNewerVersion) ? NEEDS_NEWER_VERSION : NOT_WHOLE;
        // The opener may bring up a sheet of its own, as a meeting does, so this one goes first
        // and does not pull the focus back to where it was opened from.
        close({ returnFocus: false });
        opener();
        return null;
      };
      return <OpenLinkForm open={open} diagnose={needs.diagnose} close={close} />;
    },
  });
}

const EMPTY = 'Paste the invite link you were sent.';
const NOT_WHOLE = 'That is not a whole invite link. Copy all of it, including the part after #, and try again.';

/** Any web address will do: the room stands in the part after the "#" alone. */
function fragmentOf(text: string): string | null {
  // new URL throws on text that is no address, so it comes after readLink has made something of
  // the text.
  if (!readLink(text)) return null;
  const { protocol, hash } = new URL(text);
  return /^https?:$/.test(protocol) ? hash.slice(1) : null;
}

type OpenLinkFormProps = {
  /** Gives why it opens nothing, or null when it did. */
  readonly open: (text: string) => string | null;
  readonly diagnose: () => void;
  readonly close: () => void;
};

/**
 * The text lives in the input alone and is read through the ref on submit. The state holds only
 * the problem, which goes away with the next input.
 */
function OpenLinkForm({ open, diagnose, close }: OpenLinkFormProps) {
  const field = useRef<HTMLInputElement>(null);
  const [problem, setProblem] = useState<string | null>(null);

  const onSubmit = (event: SubmitEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    const text = field.current?.value.trim() ?? '';
    // Blank text never reaches open, because it would be told that the link is not whole when
    // there is none.
    const refused = text ? open(text) : EMPTY;
    setProblem(refused);
    // After a click on Open the focus is on the button, so it is put back where the link can be
    // corrected.
    if (refused) field.current?.focus();
  };

  // noValidate keeps the browser's own check of a url field from blocking the submit when the text
  // is a message around a link.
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
            placeholder="Paste the link here"
            aria-invalid={problem !== null}
            aria-describedby="linkError"
            onPaste={pasteLinesApart}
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
