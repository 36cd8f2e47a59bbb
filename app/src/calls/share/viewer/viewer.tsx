import { createRef, type VNode } from 'preact';
import { createFullScreen, type FullScreen } from '../../area/full-screen.ts';
import type { CallMarks } from '../marks/call-marks.ts';
import type { ShareView } from '../share-view.ts';
import { createHand } from './hand.ts';
import { type ShareSize, type ViewerRefs, ViewerScreen } from './viewer-screen.tsx';
import {
  DRAW_HINT,
  FIT_HINT,
  FULL_SCREEN_REFUSED,
  GONE,
  POP_OUT_REFUSED,
  PRESS_TO_START,
  zoomHint,
} from './viewer-words.ts';
import { keepInWindow, WHOLE, type Zoom } from './zoom.ts';

/** Where it stands: over the page, or in a window of its own. */
export type ViewerFrame = {
  readonly window: Window;
  readonly signal: AbortSignal;
  onClose(undo: () => unknown): void;
  redraw(): void;
  close(): void;
  /** Null for what has popped out already. False when the engine refuses a further window. */
  readonly popOut: (() => boolean) | null;
};

export type ViewerNeeds = {
  readonly marks: CallMarks;
  /** Asked anew with each drawing. */
  view(): ShareView;
};

const UNKNOWN_SIZE: ShareSize = { width: 1280, height: 720 };

/** On the page, without any zoom. */
const sizeOf = (element: HTMLElement | null): ShareSize => ({
  width: element?.offsetWidth ?? 0,
  height: element?.offsetHeight ?? 0,
});

/** Shows a shared screen alone, to look closer and to draw on it. Gives what draws it. */
export function createViewer(frame: ViewerFrame, { marks, view }: ViewerNeeds): () => VNode {
  const { window, signal, redraw, popOut } = frame;
  const refs: ViewerRefs = { root: createRef(), viewport: createRef(), picture: createRef() };
  const hint = zoomHint(window.matchMedia('(pointer: coarse)').matches);
  let fullScreen: FullScreen | null = null;
  let zoom: Zoom = WHOLE;
  let size = UNKNOWN_SIZE;
  let seen: MediaProvider | null = null;
  let isDrawing = false;
  let camera = { isShown: true, width: 200 };
  let says = '';

  function changeZoom(change: (zoom: Zoom) => Zoom): void {
    zoom = keepInWindow(change(zoom), sizeOf(refs.picture.current), sizeOf(refs.viewport.current));
    redraw();
  }

  /** What is pressed shows at once. */
  const then =
    <Args extends readonly unknown[]>(run: (...args: Args) => void) =>
    (...args: Args) => {
      run(...args);
      redraw();
    };
  const say = then((text: string) => {
    says = text;
  });

  /** After a press, engines let everything play. */
  function start(): void {
    const video = refs.picture.current?.querySelector('video');
    if (!video?.paused) return;
    video.play().then(
      () => say(`${hint} ${FIT_HINT}`),
      () => {}, // it asks for the press again, or the picture is gone
    );
  }

  const hand = createHand({
    pen: marks.openPen(() => view().shareId),
    draws: () => isDrawing && view().status === 'live',
    picture: () => (refs.picture.current as HTMLElement).getBoundingClientRect(),
    zoom: changeZoom,
    clicked: start,
  });
  window.addEventListener('resize', () => changeZoom((now) => now), { signal });

  return () => {
    const share = view();
    if (share.picture && share.picture !== seen) {
      seen = share.picture;
      says = `${hint} ${FIT_HINT}`;
    }
    const { current: root } = refs.root;
    if (root) fullScreen ??= createFullScreen(frame, root, redraw, () => say(FULL_SCREEN_REFUSED));
    return (
      <ViewerScreen
        share={share}
        marks={marks}
        refs={refs}
        hand={hand}
        zoom={zoom}
        size={size}
        isDrawing={isDrawing}
        camera={camera}
        says={share.status === 'live' ? says : GONE[share.status]}
        isFullScreen={fullScreen?.isOn ?? null}
        toggleFullScreen={() => fullScreen?.toggle()}
        popOut={popOut && (() => popOut() || say(POP_OUT_REFUSED))}
        close={frame.close}
        wipe={() => marks.wipe(share.shareId)}
        toggleDrawing={then(() => {
          isDrawing = !isDrawing;
          says = isDrawing ? DRAW_HINT : hint;
        })}
        changeCamera={then((next) => {
          camera = { ...camera, ...next };
        })}
        resized={then((next) => {
          size = next;
        })}
        refused={() => say(PRESS_TO_START)}
      />
    );
  };
}
