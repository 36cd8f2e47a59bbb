import type { CompositorCommand } from '../../../lib/desktop-bridge.ts';
import { logFailure } from '../log-failure.ts';
import type { CompositorMarks } from '../share-tools/share-tools.ts';
import type { Question } from '../shell/shell.ts';

/**
 * Drawings on a share where only the compositor can put them on the screen. The page names each presentation by a lease;
 * what still arrives under an older one is dropped.
 */
export interface CompositorDrawing {
  /** False when it did not start, or no longer counts. `trusted` tells whether the page may still be answered. */
  begin(lease: unknown, kind: unknown, trusted: () => boolean): Promise<boolean>;
  paint(lease: unknown, strokes: unknown): void;
  end(lease: unknown): Promise<void>;
  /** Ends the drawings of a call that has ended. */
  stop(): Promise<void>;
}

export type CompositorDrawingNeeds = {
  readonly marks: CompositorMarks;
  readonly call: { readonly active: boolean };
  send(channel: 'desktop:compositor-mark', lease: string, command: CompositorCommand): void;
  notify(content: { readonly title: string; readonly body: string }): void;
  ask(question: Question): Promise<number>;
  /** Opens the instructions that come with the companion. */
  openGuide(): Promise<unknown>;
};

const LEASE = /^[a-f0-9-]{36}$/;
const COMPANION_WAIT_MS = 1_500;

const COMPANION_READY = {
  title: 'Drawings on your share',
  body: 'Focus your shared window and press Super+Shift+D, or use Super+Shift+S for the shared display. Escape returns to normal use; Super+Shift+C clears drawings.',
};
const COMPANION_MISSING: Question = {
  message: 'Set up drawings on Wayland',
  detail:
    'Direct drawings need the opt-in GNOME Shell or KDE Plasma companion. Your share is running. Open the setup instructions to install and enable it, then focus the shared window and press Super+Shift+D.',
  buttons: ['Keep sharing', 'Open setup instructions'],
};

export function createCompositorDrawing(needs: CompositorDrawingNeeds): CompositorDrawing {
  const { marks, call } = needs;
  let current: string | undefined;
  const counts = (lease: unknown) => lease === current && call.active;

  async function tellHowToDraw(lease: string): Promise<void> {
    try {
      const ready = await marks.waitForCompanion(COMPANION_WAIT_MS);
      if (!counts(lease)) return;
      if (ready) needs.notify(COMPANION_READY);
      else if ((await needs.ask(COMPANION_MISSING)) === 1) await needs.openGuide();
    } catch (error) {
      logFailure('Drawing companion setup failed', error);
    }
  }

  async function stop(): Promise<void> {
    current = undefined;
    try {
      await marks.stop();
    } catch (error) {
      logFailure('Drawing companion cleanup failed', error);
    }
  }

  return {
    async begin(lease, kind, trusted) {
      if (!call.active || typeof lease !== 'string' || !LEASE.test(lease)) return false;
      if (kind !== 'window' && kind !== 'screen') return false;
      current = lease;
      try {
        const started = await marks.start(kind, (command) => {
          if (counts(lease) && trusted()) needs.send('desktop:compositor-mark', lease, command);
        });
        if (!started || !counts(lease)) return false;
      } catch (error) {
        logFailure('Drawing companion could not start', error);
        return false;
      }
      void tellHowToDraw(lease);
      return true;
    },
    paint(lease, strokes) {
      if (counts(lease)) marks.render(strokes);
    },
    async end(lease) {
      if (lease === current) await stop();
    },
    stop,
  };
}
