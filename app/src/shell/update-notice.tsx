import { render } from 'preact';
import type { QuendleDesktop, UpdaterState } from '../../../lib/desktop-bridge.ts';

export type UpdateNoticeNeeds = {
  /** `updateNotice` of the page's own markup. */
  readonly element: HTMLElement;
  readonly desktop: Pick<QuendleDesktop, 'updateState' | 'onUpdateState' | 'installUpdate'>;
  /** Whether a restart would cost the person something that they have written. */
  mayLoseWork(): boolean;
  /** Whether the window is on a call. The program does not restart then. */
  isOnCall?(): boolean;
};

type Notice = {
  readonly title: string;
  readonly words: string;
  readonly button: string;
  readonly busy?: boolean;
  press(): void;
};

const NOT_VERIFIED =
  'Quendle was offered an update it could not verify against its signing key, so it did not install it. This version keeps ' +
  'working, and Quendle will check again later.';
const ON_CALL = 'Leave the call first, then restart.';
const UNSAVED = 'What you have written could not be saved on this device. Send or copy it first, then restart.';
const NOT_RESTARTED = 'The update could not restart Quendle. Try again.';

/** Tells that a new version waits for a restart, or that one was refused. */
export function setUpUpdateNotice({ element, desktop, mayLoseWork, isOnCall }: UpdateNoticeNeeds): void {
  let isWarned = false;
  let isReady = false;

  function show(notice: Notice | null): void {
    element.hidden = notice === null;
    render(notice && <UpdateNotice {...notice} />, element);
  }

  function ready(version: string | undefined): void {
    const words = version
      ? `Quendle ${version} is ready. Restart when you are ready.`
      : 'A signed Quendle update is ready. Restart when you are ready.';
    const notice = { title: 'Update ready', words, button: 'Restart', press: () => void restart() };

    async function restart(): Promise<void> {
      if (isOnCall?.()) return show({ ...notice, words: ON_CALL });
      if (mayLoseWork()) return show({ ...notice, words: UNSAVED });
      show({ ...notice, button: 'Restarting…', busy: true });
      const isRestarting = await desktop.installUpdate().catch(() => false);
      if (!isRestarting && isReady) show({ ...notice, words: NOT_RESTARTED, button: 'Try updating again' });
    }
    show(notice);
  }

  function hear({ phase, version, unverified }: UpdaterState): void {
    if (phase === 'ready') {
      isReady = true;
      ready(version);
    } else if (phase === 'idle' && isReady) {
      isReady = false; // it was withdrawn
      show(null);
    } else if (phase === 'error' && unverified && !isWarned) {
      isWarned = true;
      show({ title: 'Update not installed', words: NOT_VERIFIED, button: 'Dismiss', press: () => show(null) });
    }
  }

  desktop.onUpdateState(hear);
  desktop.updateState().then(hear, (error) => console.warn('The state of updates could not be read:', error));
}

const UpdateNotice = ({ title, words, button, busy = false, press }: Notice) => (
  <>
    <h2>{title}</h2>
    <p role="status">{words}</p>
    <button type="button" aria-disabled={busy} onClick={() => busy || press()}>
      {button}
    </button>
  </>
);
