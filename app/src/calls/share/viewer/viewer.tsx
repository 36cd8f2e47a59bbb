import { createRef, type VNode } from 'preact';
import { createFullScreen, type FullScreen } from '../../area/full-screen.ts';
import type { CallMarks } from '../marks/call-marks.ts';
import type { ShareView } from '../share-view.ts';
import { createHand } from './hand.ts';
import { type ShareSize, type ViewerLook, type ViewerRefs, ViewerScreen } from './viewer-screen.tsx';
import { DRAW_HINT, FIT_HINT, FULL_SCREEN_REFUSED, POP_OUT_REFUSED, zoomHint } from './viewer-words.ts';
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
  let seen: MediaProvider | null = null;
  let look: ViewerLook = {
    zoom: WHOLE,
    size: UNKNOWN_SIZE,
    isDrawing: false,
    camera: { isShown: true, width: 200 },
    says: '',
  };

  /** What is pressed shows at once. */
  function change(next: Partial<ViewerLook>): void {
    look = { ...look, ...next };
    redraw();
  }

  const changeZoom = (next: (zoom: Zoom) => Zoom) =>
    change({ zoom: keepInWindow(next(look.zoom), sizeOf(refs.picture.current), sizeOf(refs.viewport.current)) });

  /** After a press, engines let everything play. */
  function start(): void {
    const video = refs.picture.current?.querySelector('video');
    if (!video?.paused) return;
    video.play().then(
      () => change({ says: `${hint} ${FIT_HINT}` }),
      () => {}, // it asks for the press again, or the picture is gone
    );
  }

  const hand = createHand({
    pen: marks.openPen(() => view().shareId),
    draws: () => look.isDrawing && view().status === 'live',
    picture: () => (refs.picture.current as HTMLElement).getBoundingClientRect(),
    zoom: changeZoom,
    clicked: start,
  });
  window.addEventListener('resize', () => changeZoom((now) => now), { signal });

  return () => {
    const share = view();
    if (share.picture && share.picture !== seen) {
      seen = share.picture;
      look = { ...look, says: `${hint} ${FIT_HINT}` };
    }
    const { current: root } = refs.root;
    if (root) fullScreen ??= createFullScreen(frame, root, redraw, () => change({ says: FULL_SCREEN_REFUSED }));
    return (
      <ViewerScreen
        share={share}
        marks={marks}
        refs={refs}
        hand={hand}
        look={look}
        change={change}
        toggleDrawing={() => change({ isDrawing: !look.isDrawing, says: look.isDrawing ? hint : DRAW_HINT })}
        fullScreen={fullScreen}
        popOut={popOut && (() => popOut() || change({ says: POP_OUT_REFUSED }))}
        close={frame.close}
      />
    );
  };
}
