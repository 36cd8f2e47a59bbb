/*
 * Shows a chip while agents may hear the person, a question while there is one to ask, and
 * otherwise nothing. The state lives in `hearing`; the buttons and Escape only call its `choose`
 * and `dismiss`.
 */
import { useEffect, useRef } from 'preact/hooks';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { AgentHearing } from './hearing.ts';

const ON =
  'On: agents get your camera and microphone like anybody else does, and one that is listening writes what you say into the transcript.';
const OFF =
  'Off: nothing that says it is an agent is sent your camera or microphone. It never leaves this device for them.';

/** Says that agents hear the person, or asks whether they may. */
export const AgentsConsent = ({ hearing }: { readonly hearing: AgentHearing }) => {
  const { isOn, question } = hearing;
  if (isOn) {
    return (
      <p id="agentsHearChip" class="with-icon" title={ON}>
        <Icon name="ear" />
        Agents can hear you
      </p>
    );
  }
  return question && <Question title={question} hearing={hearing} />;
};

function Question({ title, hearing }: { readonly title: string; readonly hearing: AgentHearing }) {
  const heading = useRef<HTMLHeadingElement>(null);
  // Runs on mount only, so a title that changes later does not take the focus again. The heading
  // can take focus because of its `tabIndex` of -1.
  useEffect(() => {
    const { current } = heading;
    // whoever is writing goes on: the question waits
    if (!current?.ownerDocument.activeElement?.matches('input, textarea')) current?.focus();
  }, []);
  const refuse = () => {
    // The document is taken before `dismiss`, which may remove this heading and empty the ref.
    // Focus then goes to the microphone button instead of getting lost.
    const { ownerDocument } = heading.current ?? {};
    hearing.dismiss();
    ownerDocument?.getElementById('toggleMic')?.focus();
  };
  return (
    <div
      id="agentsConsent"
      class="notice"
      role="alertdialog"
      aria-labelledby="agentsConsentTitle"
      aria-describedby="agentsConsentHint"
      onKeyDown={(event) => {
        // An Escape that belongs to an input method's composition does not refuse.
        if (event.key !== 'Escape' || event.isComposing) return;
        // Keeps handlers further out from acting on the same Escape.
        event.stopPropagation();
        refuse();
      }}
    >
      <h3 id="agentsConsentTitle" ref={heading} tabIndex={-1} dir="auto">
        {title}
      </h3>
      <p id="agentsConsentHint" class="hint">
        {OFF}
      </p>
      <div class="button-pair">
        <button id="agentsConsentYes" type="button" onClick={() => hearing.choose(true)}>
          Let agents hear me
        </button>
        <button id="agentsConsentNo" type="button" onClick={refuse}>
          No
        </button>
      </div>
    </div>
  );
}
