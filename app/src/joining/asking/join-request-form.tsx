import { useRef, useState } from 'preact/hooks';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import type { JoinRequest } from '../../open/join-request.ts';
import { DevicePreview } from './device-preview.tsx';
import { STEP_TEXTS } from './join-request-model.ts';

/** More than a name may have: it is shortened where it is read, by what people see as characters. */
const MAX_TYPED = 64;

/** Stands at the door of a room in which a member has to let the guest in. */
export function JoinRequestForm({ step, name, ask, cancel }: JoinRequest) {
  const field = useRef<HTMLInputElement>(null);
  const [nameMissing, setNameMissing] = useState(false);
  const [deviceProblem, setDeviceProblem] = useState<string | null>(null);
  const isPreview = step === 'preview';

  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!isPreview) return;
    const typed = sanitiseDisplayName(field.current?.value);
    setNameMissing(!typed);
    if (typed) ask(typed);
    else field.current?.focus();
  };

  return (
    <form id="joinRequestForm" class="door-form" autocomplete="off" noValidate aria-busy={!isPreview} onSubmit={submit}>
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
      <button id="requestJoin" class="primary" type="submit" disabled={!isPreview}>
        {isPreview ? 'Request to join' : 'Requesting…'}
      </button>
      <button id="cancelJoinRequest" class="door-instead" type="button" onClick={cancel}>
        {isPreview ? 'Close invitation' : 'Cancel request'}
      </button>
      {isPreview && <DevicePreview fail={setDeviceProblem} />}
      <p class="hint" role="status">
        {(isPreview && deviceProblem) || STEP_TEXTS[step]}
      </p>
    </form>
  );
}
