import { useRef, useState } from 'preact/hooks';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { DevicePreview } from './device-preview.tsx';
import { AdmissionCancelledError, FOLLOW_UP, type JoinPhase, PHASE_TEXTS } from './join-request-model.ts';

/** On screen while somebody asks to be let into a room: first they look at themselves, then they wait. */
export interface JoinRequestDialog {
  /** Gives the name that the person goes by once they ask. Rejects with `AdmissionCancelledError` when they give up. */
  readonly ready: Promise<string>;
  phase(next: JoinPhase): void;
  /** May be called twice. */
  close(): void;
}

export type JoinRequestNeeds = {
  /** What the link calls the room. */
  readonly title: string;
  /** Who will decide. */
  readonly lead: string;
  /** What the person was called last. */
  readonly name: string | null;
  /** Of the attempt to join. */
  readonly signal: AbortSignal;
  /** Ends the attempt. */
  cancel(): void;
};

export function openJoinRequest(document: Document, needs: JoinRequestNeeds): JoinRequestDialog {
  const { title, lead, name, signal, cancel } = needs;
  const asked = Promise.withResolvers<string>();
  let phase: JoinPhase = 'preview';

  const sheet = openSheet(document, {
    id: 'joinRequest',
    label: 'joinRequestTitle',
    focus: name ? '#requestJoin' : '#joinRequestName',
    closedBy: 'closerequest',
    life: { signal },
    view({ dialog }) {
      // Escape
      dialog.addEventListener('cancel', cancel);
      return () => (
        <JoinRequest title={title} lead={lead} name={name} phase={phase} request={request} cancel={cancel} />
      );
    },
  });
  sheet.onClose(() => asked.reject(new AdmissionCancelledError(phase !== 'preview')));

  function show(next: JoinPhase): void {
    phase = next;
    sheet.redraw();
  }

  function request(as: string): void {
    show('preparing');
    asked.resolve(as);
  }

  return { ready: asked.promise, phase: show, close: sheet.close };
}

/** More than a name may have: it is shortened where it is read, by what people see as characters. */
const MAX_TYPED = 64;

type JoinRequestProps = Pick<JoinRequestNeeds, 'title' | 'lead' | 'name' | 'cancel'> & {
  readonly phase: JoinPhase;
  request(name: string): void;
};

function JoinRequest({ title, lead, name, phase, request, cancel }: JoinRequestProps) {
  const field = useRef<HTMLInputElement>(null);
  const [nameMissing, setNameMissing] = useState(false);
  const [deviceProblem, setDeviceProblem] = useState<string | null>(null);
  const isPreview = phase === 'preview';

  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!isPreview) return;
    const typed = sanitiseDisplayName(field.current?.value);
    setNameMissing(!typed);
    if (typed) request(typed);
    else field.current?.focus();
  };

  return (
    <form id="joinRequestForm" autocomplete="off" noValidate aria-busy={!isPreview} onSubmit={submit}>
      <SheetPage
        id="joinRequestTitle"
        title={`Ask to join ${title}`}
        close={cancel}
        buttons={
          <>
            <button id="cancelJoinRequest" type="button" onClick={cancel}>
              {isPreview ? 'Close invitation' : 'Cancel request'}
            </button>
            <button id="requestJoin" class="primary" type="submit" disabled={!isPreview}>
              {isPreview ? 'Request to join' : 'Requesting…'}
            </button>
          </>
        }
      >
        <p>{isPreview ? lead : FOLLOW_UP}</p>
        <div class="field">
          <label for="joinRequestName">Your name</label>
          <input
            id="joinRequestName"
            ref={field}
            defaultValue={name ?? ''}
            maxLength={MAX_TYPED}
            readOnly={!isPreview}
            aria-invalid={nameMissing}
            aria-describedby="joinRequestNameError"
          />
          <p id="joinRequestNameError" class="error" hidden={!nameMissing}>
            Type the name people here will see.
          </p>
        </div>
        {isPreview && <DevicePreview fail={setDeviceProblem} />}
        <p class="hint" role="status">
          {(isPreview && deviceProblem) || PHASE_TEXTS[phase]}
        </p>
      </SheetPage>
    </form>
  );
}
