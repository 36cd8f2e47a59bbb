/*
 * Shows the sheet in which a person types a meeting code and, where the link is sealed, its
 * password words. `lookUp` asks the service and either opens the room or keeps the envelope in
 * `sealed`; from then on a submit goes to `unseal` instead. Both run inside `run`, which turns
 * what they return or throw into the one problem on show and moves the focus to its field. With an
 * opened code the lookup starts by itself.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { normaliseMeetingCode } from '../../../lib/words/meeting-code.ts';
import { MeetingCodeError, MeetingCodeNetworkError, type MeetingCodeService } from './code-service.ts';
import { openSealedMeetingLink, type SealedCode, WrongPasswordError } from './sealed-link.ts';

/** A code with which the page was opened, and the words that came with it. */
export type OpenedCode = { readonly code: string; readonly words: string | null };

export type JoinCodeNeeds = {
  readonly service: Pick<MeetingCodeService, 'resolve'>;
  /** Opens the room whose link the code stands for. False for any other link. */
  open(link: string): boolean;
};

/** Looks up what the page was opened with. Without that, or when it leads nowhere, it asks for a code. */
export function openJoinCodeSheet(document: Document, needs: JoinCodeNeeds, opened: OpenedCode | null): void {
  openSheet(document, {
    id: 'joinCode',
    label: 'joinCodeTitle',
    focus: '#meetingCodeInput',
    closedBy: 'closerequest',
    view: ({ close }) => <JoinCodeForm {...needs} opened={opened} close={close} />,
  });
}

/** Without a field, the same may be tried again. */
type Problem = { readonly text: string; readonly field: 'code' | 'words' | null };

const NOT_FOUND: Problem = { text: 'We could not find that code. Check it and try again', field: 'code' };
const NO_CODE: Problem = { text: 'Type the meeting code you were given.', field: 'code' };
const NO_WORDS: Problem = { text: 'Enter the password words you were given.', field: 'words' };

/**
 * Only a network error leaves the field null, and that is what makes the Retry button appear. An
 * error of an unexpected kind reads as a code that was not found.
 */
function problemOf(error: unknown): Problem {
  if (error instanceof MeetingCodeNetworkError) {
    return { text: 'The code could not be looked up. Check your connection, then retry.', field: null };
  }
  if (error instanceof WrongPasswordError) return { text: error.message, field: 'words' };
  return error instanceof MeetingCodeError ? { text: error.message, field: 'code' } : NOT_FOUND;
}

type JoinCodeFormProps = JoinCodeNeeds & {
  readonly opened: OpenedCode | null;
  close(how?: { readonly returnFocus: boolean }): void;
};

function JoinCodeForm({ service, open, opened, close }: JoinCodeFormProps) {
  const codeField = useRef<HTMLInputElement>(null);
  const wordsField = useRef<HTMLInputElement>(null);
  // The words from the link wait here until a lookup has been answered. A change to them needs no
  // new rendering, hence a ref.
  const linkWords = useRef(opened?.words ?? null);
  // While this is set, the words field is shown and Join opens the envelope rather than asking the
  // service.
  const [sealed, setSealed] = useState<SealedCode | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Problem | null>(null);

  // Returns null once the room is open. A link that `open` refuses leaves the sheet standing with
  // a problem on the code.
  function openRoom(link: string): Problem | null {
    if (!open(link)) return NOT_FOUND;
    close({ returnFocus: false });
    return null;
  }

  async function lookUp(): Promise<Problem | null> {
    // Without this, a lookup that fails would leave the words field standing for the envelope of
    // an earlier code.
    setSealed(null);
    const text = codeField.current?.value ?? '';
    const code = normaliseMeetingCode(text);
    if (!code) return text.trim() === '' ? NO_CODE : NOT_FOUND;
    // The link's words belong to the code they came with. If the person has typed another code,
    // they are not tried on it.
    const words = code === normaliseMeetingCode(opened?.code ?? '') ? linkWords.current : null;
    // When this throws, the link's words are still kept, so a retry after a lost connection can
    // use them.
    const found = await service.resolve(code);
    // good for one answer about their own code
    linkWords.current = null;
    if ('link' in found) return openRoom(found.link);
    // The normalised code goes along because the envelope opens only with the code and end it was
    // sealed for.
    const envelope = { ...found, code };
    // A failure is swallowed here: the person has not typed these words, so they get the empty
    // field instead of a message about wrong ones.
    const link = words && (await openSealedMeetingLink(envelope, words).catch(() => null));
    if (link) return openRoom(link);
    setSealed(envelope);
    return null;
  }

  // Wrong words throw, and `run` shows that at the words field. `sealed` stays, so the next
  // attempt needs no new lookup.
  async function unseal(code: SealedCode): Promise<Problem | null> {
    const typed = wordsField.current?.value ?? '';
    return typed.trim() === '' ? NO_WORDS : openRoom(await openSealedMeetingLink(code, typed));
  }

  async function run(work: () => Promise<Problem | null>): Promise<void> {
    setProblem(null);
    setBusy(true);
    // Failures become problems here, so the busy state below is cleared after a failed attempt
    // too.
    const found = await work().catch(problemOf);
    setProblem(found);
    setBusy(false);
    if (found?.field) ({ code: codeField, words: wordsField })[found.field].current?.focus();
  }

  // The empty list makes this run once, when the form appears. `void` keeps the promise from being
  // returned, since an effect may return only a cleanup function.
  useEffect(() => void (opened && run(lookUp)), []);
  // The words field exists only after the rendering that `sealed` causes, so the focus has to wait
  // for this effect.
  useEffect(() => {
    if (sealed) wordsField.current?.focus();
  }, [sealed]);

  const onSubmit = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void run(sealed ? () => unseal(sealed) : lookUp);
  };
  return (
    <form autocomplete="off" noValidate onSubmit={onSubmit}>
      <SheetPage
        id="joinCodeTitle"
        title="Join with a code"
        close={close}
        buttons={
          <>
            <button id="joinCodeClose" type="button" onClick={() => close()}>
              Cancel
            </button>
            <button id="joinCodeSubmit" class="primary" type="submit" disabled={isBusy}>
              Join
            </button>
          </>
        }
      >
        <div class="field">
          <label for="meetingCodeInput">Meeting code</label>
          <input
            id="meetingCodeInput"
            ref={codeField}
            defaultValue={opened?.code}
            maxLength={64}
            placeholder="ABC-DEF-GH"
            spellcheck={false}
            autocapitalize="characters"
            aria-invalid={problem?.field === 'code'}
            aria-describedby="joinCodeError"
            onInput={() => {
              setProblem(null);
              // Compared in normalised form: changing "ABC-DEF-GH" to "abc-def-gh" keeps the
              // envelope, while another code drops it and the words field with it.
              if (normaliseMeetingCode(codeField.current?.value ?? '') !== sealed?.code) setSealed(null);
            }}
          />
        </div>
        {sealed && (
          <div id="joinCodePassword" class="field">
            <label for="meetingCodeWordsInput">Enter the password words you were given</label>
            <input
              id="meetingCodeWordsInput"
              ref={wordsField}
              maxLength={256}
              spellcheck={false}
              autocapitalize="none"
              aria-invalid={problem?.field === 'words'}
              aria-describedby="joinCodeError"
              onInput={() => setProblem(null)}
            />
          </div>
        )}
        {problem && (
          <p id="joinCodeError" class="error" role="alert">
            {problem.text}
          </p>
        )}
        {problem?.field === null && (
          <button id="joinCodeRetry" class="link-button" type="button" onClick={() => void run(lookUp)}>
            Retry
          </button>
        )}
      </SheetPage>
    </form>
  );
}
