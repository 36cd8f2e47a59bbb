import type { CaptureSource, QuendleDesktop, RedactionState } from '../../../../../../lib/desktop-bridge.ts';
import type { Clock } from '../../../../../../lib/flow/clock.ts';
import type { Life } from '../../../../../../lib/flow/life.ts';
import { createListeners } from '../../../../../../lib/flow/listeners.ts';
import { createCaptureTime } from '../picture/capture-time.ts';
import { sizeOf } from '../picture/cover-paint.ts';
import { cover, type Plan, planRedaction, sourceFor, windowShareRefusal } from '../picture/plan.ts';
import { createRedactionHold } from '../picture/redaction-hold.ts';
import { createScreenChangeCheck } from '../picture/screen-change.ts';
import { nameSource } from '../picture/source-watch.ts';
import { type BoxWindow, openBoxWindow } from './box-window.tsx';

/** Boxes on the person's screen, below which others see nothing. They stay from one share to the next, until the call ends. */
export type RedactionBoxes = {
  readonly count: number;
  readonly anyOn: boolean;
  /** Others see nothing of the share, and hear nothing of it. */
  readonly isHidden: boolean;
  hide(isHidden: boolean): void;
  add(): void;
  setAll(on: boolean): void;
  closeAll(): void;
  /** The person is about to choose what they share. */
  begin(): Promise<void>;
  /** What the desktop says that is shared. Null when the capture says otherwise. */
  sourceOf(surface: string): CaptureSource | null;
  /** Plans each frame of what they have chosen, or says why it cannot be shared. */
  plan(captured: MediaStreamTrack): Promise<FramePlanner>;
  /** The listener is told that the share is hidden, or seen again, before any other part of the program is. */
  onHide(listener: () => void): () => void;
  onChange(listener: () => void): () => void;
};

/** Both are null before there is a frame. `drawn` is what to draw it from. */
export type FramePlanner = (frame: VideoFrame | null, drawn: CanvasImageSource | null) => Plan;

export type RedactionBridge = Pick<
  QuendleDesktop,
  'redactionBegin' | 'redactionState' | 'redactionAction' | 'onRedactionState'
>;

export type RedactionBoxesNeeds = {
  readonly page: Window;
  readonly clock: Clock;
  readonly desktop: RedactionBridge;
};

const NO_BOXES: RedactionState = { boxes: [], displays: [], source: null, settleUntil: 0 };
/** The longest wait for the desktop. It names a time of day, and the clock may have been set back. */
const LONGEST_SETTLING_MS = 2000;

export function createRedactionBoxes(life: Life, { page, clock, desktop }: RedactionBoxesNeeds): RedactionBoxes {
  const windows = new Map<string, BoxWindow>();
  const hold = createRedactionHold();
  const [hides, changes] = [createListeners('redaction boxes'), createListeners('redaction boxes')];
  // frames carry the engine's own time, which rests while the computer sleeps
  const now = () => page.performance.now();
  let state = NO_BOXES;
  let settledAt = Number.NEGATIVE_INFINITY;
  let isHidden = false;
  let opened = 0;

  /** Takes what the desktop hides now. Without an answer, all that was hidden stays hidden. */
  function take(next: RedactionState | null): void {
    if (!next) return;
    if (next.settleUntil !== state.settleUntil) {
      settledAt = now() + Math.min(LONGEST_SETTLING_MS, next.settleUntil - clock.nowMs());
    }
    state = next;
    hold.change(state.boxes, now());
    for (const { id, on } of state.boxes) windows.get(id)?.draw(on);
    changes.tell();
  }

  life.onClose(desktop.onRedactionState(take));

  return {
    get count() {
      return state.boxes.length;
    },
    get anyOn() {
      return state.boxes.some(({ on }) => on);
    },
    get isHidden() {
      return isHidden;
    },
    hide(next) {
      if (next === isHidden) return;
      isHidden = next;
      hides.tell();
      changes.tell();
    },
    add() {
      const id = `${clock.nowMs().toString(36)}-${(opened++).toString(36)}`;
      const box = openBoxWindow(page, id, desktop.redactionAction);
      windows.set(id, box);
      box.onClose(() => windows.delete(id));
    },
    setAll: (on) => desktop.redactionAction(null, 'all', on),
    closeAll() {
      desktop.redactionAction(null, 'close-all');
      for (const box of windows.values()) void box.close();
    },
    begin: async () => take(await desktop.redactionBegin()),
    sourceOf: (surface) => sourceFor(state.source, surface),
    async plan(captured) {
      take(await desktop.redactionState());
      const chosen = nameSource(captured);
      const surface = () => captured.getSettings().displaySurface;
      const refusal = windowShareRefusal(state, surface());
      if (refusal) throw new Error(refusal);
      const change = createScreenChangeCheck();
      const timeOf = createCaptureTime();
      return (frame, drawn) => {
        if (!frame || !drawn) return cover(isHidden ? 'hidden' : 'geometry');
        const capturedAt = timeOf(frame, now());
        const rects = hold.at(capturedAt);
        if (rects.length === 0) change.reset();
        const isChanging = rects.length > 0 && change.check(frame, drawn, capturedAt);
        if (isHidden) return cover('hidden');
        if (isChanging) return cover('moving');
        return planRedaction({
          rects,
          surface: surface(),
          isSettling: capturedAt < settledAt,
          displays: state.displays,
          // the person has gone on to another screen, of which the desktop knows nothing
          source: nameSource(captured) === chosen ? state.source : null,
          frame: sizeOf(frame),
        });
      };
    },
    onHide: hides.add,
    onChange: changes.add,
  };
}
