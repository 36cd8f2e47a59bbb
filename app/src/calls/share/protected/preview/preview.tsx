/*
 * Lets a person prepare a share in a window of its own and gives out the stream only once they
 * confirm. The state in prepare is the one source for both sides: change replaces it and draws the
 * controls, and pictureOf reads it for the picture that is sent. Painting begins as soon as a
 * source is captured, so the person sees the outgoing picture before anybody else does. Edits
 * after the start, and a source that changes, hide the share until the person shows or confirms
 * it.
 */
import { createRef, render } from 'preact';
import { type Attempt, runAttempt } from '../../../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../../../lib/message-of.ts';
import { type OwnWindow, openOwnWindow } from '../../../../shell/own-window.ts';
import type { ShareSource } from '../../own-share.ts';
import { openCanvas, sizeOf } from '../picture/cover-paint.ts';
import { paintShare, screenOf } from '../picture/painted-share.ts';
import { type SourceWatch, watchSource } from '../picture/source-watch.ts';
import { captureOnPress, createPress } from '../windows/capture-on-press.ts';
import { pictureSize } from '../windows/capture-window.tsx';
import { regionMoves } from '../windows/region.tsx';
import { NOTHING_HIDDEN, type Preparation, picturePrepared } from './preparation.ts';
import { type PreparationState, PreparationView } from './preparation-view.tsx';

export type PreviewNeeds = {
  readonly page: Window;
  readonly clock: Clock;
  /** At first only the middle of the picture is shared. */
  readonly withArea: boolean;
  failed(error: unknown): void;
};

/**
 * Also recognises this window among the captured ones, by its label.
 */
const TITLE = 'Prepare a protected share';
/**
 * In parts of the whole picture: of 1000 pixels across, those from 100 to 900 are shared.
 */
const MIDDLE = { x: 0.1, y: 0.1, width: 0.8, height: 0.8 };
const NEW_MASK = { x: 0.35, y: 0.35, width: 0.3, height: 0.3 };
/**
 * Serves both as the step of a move and as the least width and height of a region.
 */
const STEP = 0.01;

/**
 * `refused` recognises this error by its exact text, so it has to be thrown unchanged.
 */
const OTHER_SOURCE =
  'Choose another window or browser tab. Protected whole-screen and unknown-source capture need the desktop app.';

/** For browsers, where nobody can place boxes on the real screen: the person hides parts of a window or tab in a picture of it. */
export function previewShare(needs: PreviewNeeds): ShareSource {
  let own: OwnWindow | null = null;
  return {
    async start() {
      const opened = openOwnWindow(needs.page, {
        title: TITLE,
        features: 'popup,width=1080,height=760',
        address: 'about:blank#quendle-protected-share',
      });
      if (!opened) throw new Error('Allow the sharing preview window, then try again.');
      own = opened;
      const stream = await runAttempt(opened, (attempt) => prepare(opened, attempt, needs));
      // The name that getDisplayMedia itself uses when a person declines.
      if (!stream) throw new DOMException('Sharing cancelled.', 'NotAllowedError');
      return stream;
    },
    stop: () => void own?.close(),
    // a single window or tab, and none of the program's own
    isMirror: () => false,
  };
}

async function prepare(own: OwnWindow, attempt: Attempt, needs: PreviewNeeds): Promise<MediaStream> {
  const { clock, withArea, failed } = needs;
  const { window, body, onClose } = own;
  const sent = createRef<HTMLCanvasElement>();
  // `draw` can be named here because functions are hoisted, but it reads `choose`, `state` and
  // `cropMoves`. It must not run before these are set.
  const choose = createPress(attempt, draw);
  // Settles once. Later confirmations of a changed source only uncover the share again.
  const confirmed = Promise.withResolvers<void>();
  let state: PreparationState = {
    ...NOTHING_HIDDEN,
    masks: [],
    captured: null,
    size: null,
    selected: null,
    isCropShown: withArea,
    says: 'Choose a source. Nothing is sent until you start sharing.',
  };
  let watch: SourceWatch | null = null;
  // Only goes up, so the id of a removed mask is not given to another.
  let count = 0;

  // Renders before it returns. addMask counts on that, and pictureOf on the state being new by
  // then.
  function change(next: Partial<PreparationState>): void {
    state = { ...state, ...next };
    draw();
  }

  /** Others see it when the person says so. */
  const edit = (next: Partial<PreparationState>) => change({ ...next, ...(state.isStarted && { isHidden: true }) });

  // The area is asked for by a function because each change replaces the state, and a kept value
  // would grow old.
  const movesOf = (area: () => Preparation['crop'], change: (area: Preparation['crop']) => void) =>
    regionMoves({
      area,
      change,
      step: STEP,
      picture: () => pictureSize(window),
      least: () => ({ width: STEP, height: STEP }),
    });
  const cropMoves = movesOf(
    () => state.crop,
    (crop) => edit({ crop }),
  );

  // The moves find their mask by id, wherever it stands in the list. Once it is removed they read
  // NEW_MASK, and a late move alters no mask.
  function addMask(): void {
    const id = ++count;
    const moves = movesOf(
      () => state.masks.find((mask) => mask.id === id) ?? NEW_MASK,
      (area) => edit({ masks: state.masks.map((mask) => (mask.id === id ? { ...mask, ...area } : mask)) }),
    );
    edit({ masks: [...state.masks, { ...NEW_MASK, id, moves }], selected: id });
    body.querySelector<HTMLElement>('.mask:last-child > .region-body')?.focus();
  }

  // The watch has to accept the present source first. Otherwise the next frame would count as
  // changed and cover the share again.
  function confirm(): void {
    watch?.confirm();
    change({ isHidden: false, isChanged: false, isStarted: true });
    confirmed.resolve();
  }

  // Changes to the crop or the masks go through `edit`, which hides a started share. Showing the
  // crop region goes through `change`, as it alters nothing that is sent. While the source counts
  // as changed, toggling does nothing, and only confirming uncovers.
  function draw(): void {
    const { masks, selected, isHidden, isChanged, isCropShown } = state;
    const view = (
      <PreparationView
        state={state}
        choose={choose}
        sent={sent}
        cropMoves={cropMoves}
        addMask={addMask}
        confirm={confirm}
        change={change}
        toggleCrop={() => change({ isCropShown: !isCropShown })}
        removeMask={() => edit({ masks: masks.filter(({ id }) => id !== selected), selected: null })}
        toggleHidden={() => !isChanged && change({ isHidden: !isHidden })}
        close={() => void own.close()}
      />
    );
    render(view, body);
  }

  // A source of the wrong kind is stopped before the error, or its capture would go on without a
  // use.
  async function capture(media: MediaDevices): Promise<MediaStream> {
    const captured = await media.getDisplayMedia(OPTIONS);
    if (isOneWindow(screenOf(captured))) return captured;
    for (const track of captured.getTracks()) track.stop();
    throw new Error(OTHER_SOURCE);
  }

  onClose(() => render(null, body));
  // Creates the canvas, so it has to come before `sent.current` is read.
  draw();
  const canvas = sent.current as HTMLCanvasElement;
  openCanvas(canvas);
  const captured = await captureOnPress(own, attempt, {
    button: choose,
    capture,
    async refused(error) {
      const isOther = messageOf(error) === OTHER_SOURCE;
      change({ says: isOther ? OTHER_SOURCE : 'No source was chosen. Choose again or cancel.' });
    },
  });
  const screen = screenOf(captured);
  // Set before painting starts: without a watch, a frame counts as unknown and marks the source as
  // changed.
  watch = watchSource(screen);
  change({ captured, ...(withArea && { crop: MIDDLE }) });
  const share = paintShare(own, captured, {
    clock,
    canvas,
    failed,
    // Here the flags are only ever set. If a picture of 640 by 360 turns into 960 by 540 and back,
    // it stays covered until the person confirms. A muted screen hides the share too, but does not
    // count as a change.
    pictureOf(frame) {
      const isKnown = frame === null || watch?.isKnown(frame) === true;
      const next = { isChanged: state.isChanged || !isKnown, isHidden: state.isHidden || !isKnown || screen.muted };
      // Draws only when a flag has changed, not for each frame. The state is new before the plan
      // is made, so the very frame that shows the change is already covered.
      if (next.isChanged !== state.isChanged || next.isHidden !== state.isHidden) change(next);
      return picturePrepared(state, frame && sizeOf(frame));
    },
  });
  // The painted stream exists by now, but the caller gets it only after the confirmation.
  await attempt.step(confirmed.promise);
  return share.stream;
}

/**
 * Browsers may treat the last three as mere wishes, so `capture` still checks what was chosen.
 */
const OPTIONS = {
  video: true,
  // others would hear themselves
  audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false },
  surfaceSwitching: 'exclude',
  selfBrowserSurface: 'exclude',
  monitorTypeSurfaces: 'exclude',
};

/** And not the one in which it is prepared. */
function isOneWindow(screen: MediaStreamTrack): boolean {
  // A browser that does not name the surface is refused as well.
  const { displaySurface } = screen.getSettings();
  return (displaySurface === 'window' || displaySurface === 'browser') && !screen.label.includes(TITLE);
}
