import { render } from 'preact';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { draft } from '../../../../lib/ui/draft.ts';
import { createDeviceTest, type DeviceTest, watchLevel } from '../../calls/devices/device-test.ts';
import { AdmissionCancelledError, DEVICE_FAILURES, type JoinPhase, PHASE_TEXTS } from './join-request-model.ts';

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

/** Takes the dialog `joinRequest` of the page's own markup. */
export function openJoinRequest(dialog: HTMLDialogElement, needs: JoinRequestNeeds): JoinRequestDialog {
  const { title, lead, signal, cancel } = needs;
  const { ownerDocument: page } = dialog;
  const end = new AbortController();
  let phase: JoinPhase = 'preview';
  let problem: string | null = null;
  let nameMissing = false;
  let level = 0;
  let settle: { resolve(name: string): void; reject(error: Error): void } | null = null;
  const ready = new Promise<string>((resolve, reject) => {
    settle = { resolve, reject };
  });
  const isRequested = () => phase !== 'preview';

  const camera = createDeviceTest({
    open: () => navigator.mediaDevices.getUserMedia({ video: true }),
    use(stream) {
      const video = dialog.querySelector('video');
      if (!video) throw new Error('there is nothing to show the camera in');
      video.srcObject = stream;
      void video.play().catch(() => {}); // it was switched off again
      return () => {
        video.srcObject = null;
      };
    },
    onChange: draw,
    onFailure: () => say(DEVICE_FAILURES.camera),
  });
  const microphone = createDeviceTest({
    open: () => navigator.mediaDevices.getUserMedia({ audio: true }),
    use: (stream) =>
      watchLevel(stream, (next) => {
        level = next;
        draw();
      }),
    onChange: draw,
    onFailure: () => say(DEVICE_FAILURES.microphone),
  });

  function say(text: string): void {
    problem = text;
    draw();
  }

  function stopDevices(): void {
    camera.stop();
    microphone.stop();
  }

  function request(): void {
    if (isRequested()) return;
    const name = sanitiseDisplayName(dialog.querySelector<HTMLInputElement>('#joinRequestName')?.value);
    nameMissing = !name;
    if (!name) {
      draw();
      dialog.querySelector<HTMLElement>('#joinRequestName')?.focus();
      return;
    }
    stopDevices();
    change('preparing');
    settle?.resolve(name);
  }

  function change(next: JoinPhase): void {
    if (end.signal.aborted) return;
    phase = next;
    problem = null;
    draw();
  }

  function close(): void {
    if (end.signal.aborted) return;
    settle?.reject(new AdmissionCancelledError(isRequested()));
    stopDevices();
    end.abort();
    render(null, dialog);
    dialog.close();
  }

  function draw(): void {
    if (end.signal.aborted) return;
    const devices = { camera, microphone, level };
    const state = { title, lead, name: needs.name, phase, problem, nameMissing, ...devices };
    render(<JoinRequest {...state} request={request} cancel={cancel} />, dialog);
  }

  const listening = { signal: end.signal };
  signal.addEventListener('abort', close, listening);
  page.addEventListener('visibilitychange', () => page.hidden && stopDevices(), listening);
  dialog.addEventListener(
    'cancel',
    (event) => {
      event.preventDefault();
      cancel();
    },
    listening,
  );
  draw();
  dialog.showModal();
  dialog.querySelector<HTMLElement>(needs.name ? '#requestJoin' : '#joinRequestName')?.focus();
  if (signal.aborted) close();
  return { ready, phase: change, close };
}

/** More than a name may have: it is shortened where it is read, by what people see as characters. */
const MAX_TYPED = 64;

type JoinRequestProps = {
  readonly title: string;
  readonly lead: string;
  readonly name: string | null;
  readonly phase: JoinPhase;
  readonly problem: string | null;
  readonly nameMissing: boolean;
  readonly camera: DeviceTest;
  readonly microphone: DeviceTest;
  readonly level: number;
  readonly request: () => void;
  readonly cancel: () => void;
};

function JoinRequest(props: JoinRequestProps) {
  const { title, lead, name, phase, problem, nameMissing, camera, microphone, level, request, cancel } = props;
  const isPreview = phase === 'preview';
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    request();
  };

  return (
    <form id="joinRequestForm" autocomplete="off" noValidate aria-busy={!isPreview} onSubmit={submit}>
      <h2 id="joinRequestTitle">Ask to join {title}</h2>
      <p>{lead}</p>
      <div class="field">
        <label for="joinRequestName">Your name</label>
        <input
          id="joinRequestName"
          ref={draft(name ?? '')}
          maxLength={MAX_TYPED}
          readOnly={!isPreview}
          aria-invalid={nameMissing}
          aria-describedby="joinRequestNameError"
        />
        <p id="joinRequestNameError" class="error" hidden={!nameMissing}>
          Type the name people here will see.
        </p>
      </div>
      <div class="device-tests" hidden={!isPreview}>
        <DeviceButton test={camera} start="Preview camera" stop="Stop camera preview" />
        <DeviceButton test={microphone} start="Test microphone" stop="Stop microphone test" />
      </div>
      <video class="own-picture" hidden={camera.state !== 'on'} muted playsInline aria-label="Your camera" />
      <meter class="own-level" hidden={microphone.state !== 'on'} value={level} aria-label="Your microphone" />
      <p class="hint" role="status">
        {problem ?? PHASE_TEXTS[phase]}
      </p>
      <div class="sheet-buttons">
        <button id="cancelJoinRequest" type="button" onClick={cancel}>
          {isPreview ? 'Close invitation' : 'Cancel request'}
        </button>
        <button id="requestJoin" class="primary" type="submit" disabled={!isPreview}>
          {isPreview ? 'Request to join' : 'Requesting…'}
        </button>
      </div>
    </form>
  );
}

type DeviceButtonProps = { readonly test: DeviceTest; readonly start: string; readonly stop: string };

const DeviceButton = ({ test, start, stop }: DeviceButtonProps) => (
  <button
    type="button"
    disabled={test.state === 'starting'}
    onClick={() => (test.state === 'on' ? test.stop() : void test.start())}
  >
    {test.state === 'on' ? stop : start}
  </button>
);
