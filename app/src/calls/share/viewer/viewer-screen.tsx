/*
 * Draws the viewer of a shared screen: a bar of controls, the picture with its marks, the sharer's
 * camera and a status line. Nothing here keeps state. The share and the look come in as props, and
 * presses go back through callbacks, whose owner updates the look and draws again. Events on the
 * picture go straight to the hand, and the refs filled here let the owner measure what is on the
 * page.
 */
import type { RefObject } from 'preact';
import { clamp } from '../../../../../lib/clamp.ts';
import { Icon } from '../../../../../lib/ui/icons.tsx';
import type { FullScreen } from '../../area/full-screen.ts';
import type { CallMarks } from '../marks/call-marks.ts';
import { MarksCanvas } from '../marks/marks-canvas.tsx';
import type { ShareView } from '../share-view.ts';
import { Film } from './film.tsx';
import type { createHand } from './hand.ts';
import { GONE, PRESS_TO_START } from './viewer-words.ts';
import { MOST_ZOOM, type Zoom } from './zoom.ts';

/**
 * Null until the first drawing is on the page, so whoever reads them must allow for that. Viewport
 * and picture are measured to keep a zoomed picture in its window; the root is what full screen is
 * created for.
 */
export type ViewerRefs = {
  readonly root: RefObject<HTMLDivElement | null>;
  readonly viewport: RefObject<HTMLElement | null>;
  readonly picture: RefObject<HTMLDivElement | null>;
};

export type ShareSize = { readonly width: number; readonly height: number };
type Camera = { readonly isShown: boolean; readonly width: number };

/** How the person looks at it. */
export type ViewerLook = {
  readonly zoom: Zoom;
  /** Of the picture, in its own pixels. */
  readonly size: ShareSize;
  /**
   * A mode that stays on between lines, not a line in progress.
   */
  readonly isDrawing: boolean;
  readonly camera: Camera;
  /** What the last line says while there is a picture. */
  readonly says: string;
};

type ViewerScreenProps = {
  readonly share: ShareView;
  readonly marks: CallMarks;
  readonly refs: ViewerRefs;
  readonly hand: ReturnType<typeof createHand>;
  readonly look: ViewerLook;
  /**
   * Merges one level deep and draws again, so a nested value such as the camera has to be given
   * whole.
   */
  change(next: Partial<ViewerLook>): void;
  toggleDrawing(): void;
  /** Null where nothing can fill the screen. */
  readonly fullScreen: FullScreen | null;
  /** Null where it has been done. */
  readonly popOut: (() => void) | null;
  close(): void;
};

/** Names the dialog. */
export const VIEWER_NAME = 'shareViewerName';

/** Lines are as fine as the picture, also where it is seen larger. */
const markWidth = ({ width }: ShareSize) => clamp(width, 640, 1920);

/**
 * The last line carries hints and refusals only while the share is live. In any other status it
 * tells why the picture is gone, whatever the look says.
 */
export function ViewerScreen(props: ViewerScreenProps) {
  const { share, refs, look } = props;
  const { camera, says } = look;
  return (
    <div class="shareViewer in-call" ref={refs.root} style={`--share-camera-width: ${camera.width}px`}>
      <ViewerBar {...props} />
      <Picture {...props} />
      {camera.isShown && <OwnerCamera {...share} />}
      <p class="share-status hint" role="status">
        {share.status === 'live' ? says : GONE[share.status]}
      </p>
    </div>
  );
}

/**
 * Zooming, drawing and wiping are off unless the share is live, while the camera, full screen,
 * pop-out and close buttons do not depend on that. The level is a factor and is shown rounded in
 * percent: 1.5625 reads 156%.
 */
function ViewerBar(props: ViewerScreenProps) {
  const { share, marks, hand, look, change, toggleDrawing, fullScreen, popOut, close } = props;
  const { zoom, isDrawing, camera } = look;
  const isLive = share.status === 'live';
  // Spreads the present camera first: passing the width alone to change would lose isShown.
  const changeCamera = (next: Partial<Camera>) => change({ camera: { ...camera, ...next } });
  return (
    <header class="share-bar">
      <h2 title={share.title}>
        <span id={VIEWER_NAME} class="for-ears">
          Screen-share viewer
        </span>{' '}
        <span>{share.title}</span>
      </h2>
      <div class="zoom">
        <IconButton icon="minus" name="Zoom out" isOff={!isLive || zoom.level === 1} press={hand.farther} />
        <output aria-label="Zoom level">{Math.round(zoom.level * 100)}%</output>
        <IconButton icon="plus" name="Zoom in" isOff={!isLive || zoom.level === MOST_ZOOM} press={hand.closer} />
      </div>
      <button type="button" disabled={!isLive} onClick={hand.whole}>
        Fit to screen
      </button>
      <button
        class="share-draw with-icon"
        type="button"
        aria-pressed={isDrawing}
        disabled={!isLive}
        onClick={toggleDrawing}
      >
        <Icon name="edit" />
        Draw
      </button>
      <button type="button" disabled={!isLive} onClick={() => marks.wipe(share.shareId)}>
        Clear marks
      </button>
      <button type="button" aria-pressed={camera.isShown} onClick={() => changeCamera({ isShown: !camera.isShown })}>
        {camera.isShown ? 'Hide camera' : 'Show camera'}
      </button>
      <input
        type="range"
        min="120"
        max="320"
        value={camera.width}
        disabled={!camera.isShown}
        aria-label="Sharer camera size"
        title="Sharer camera size"
        onInput={({ currentTarget }) => changeCamera({ width: currentTarget.valueAsNumber })}
      />
      {fullScreen && (
        <IconButton
          icon={fullScreen.isOn ? 'leaveFullScreen' : 'fullScreen'}
          name={fullScreen.isOn ? 'Exit fullscreen' : 'Fullscreen'}
          press={fullScreen.toggle}
        />
      )}
      {popOut && <IconButton icon="popOut" name="Pop out" press={popOut} />}
      <IconButton icon="close" name="Close screen-share viewer" press={close} />
    </header>
  );
}

type IconButtonProps = {
  readonly icon: Parameters<typeof Icon>[0]['name'];
  readonly name: string;
  readonly isOff?: boolean;
  press(): void;
};

/**
 * The button shows an icon without words, so its name goes both to screen readers and into the
 * tooltip.
 */
const IconButton = ({ icon, name, isOff = false, press }: IconButtonProps) => (
  <button class="icon-button" type="button" aria-label={name} title={name} disabled={isOff} onClick={press}>
    <Icon name={icon} />
  </button>
);

/**
 * The film and the marks lie in one transformed box, so marks stay on their place at any zoom.
 * When the engine refuses to play, the status line asks for a press, which reaches the hand
 * through the section's onClick.
 */
function Picture({ share, marks, refs, hand, look, change }: ViewerScreenProps) {
  const { zoom, size, isDrawing } = look;
  // The shift is written before the scale, so it is in pixels of the page and not magnified: an x
  // of 50 moves the picture by 50 at any level.
  const { level, x, y } = zoom;
  // Cannot divide by zero, as a video that reports no height leaves the size as it was.
  const aspect = size.width / size.height;
  // What is left after the three buttons' actions is spread on the section as event handlers.
  // Anything else added to the hand has to be taken out here too, or it lands there as a prop.
  const { closer, farther, whole, ...events } = hand;
  return (
    <section
      class={level > 1 ? 'share-viewport zoomed' : 'share-viewport'}
      data-zoom={level}
      data-drawing={isDrawing}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its keys zoom and pan
      tabIndex={0}
      aria-label="Shared screen. Use plus and minus to zoom, arrow keys to pan, and zero to fit."
      ref={refs.viewport}
      {...events}
    >
      <div
        class="shared-picture"
        ref={refs.picture}
        style={{ '--aspect': aspect, transform: `translate(${x}px, ${y}px) scale(${level})` }}
      >
        {share.picture && (
          <Film
            picture={share.picture}
            resized={({ videoWidth: width, videoHeight: height }) => height > 0 && change({ size: { width, height } })}
            refused={() => change({ says: PRESS_TO_START })}
          />
        )}
        <MarksCanvas marks={marks} shareId={share.shareId} aspect={aspect} width={markWidth(size)} />
      </div>
    </section>
  );
}

/**
 * The camera is shown only while the share is live, even if its stream is still there. The name
 * stays in either case.
 */
const OwnerCamera = ({ status, owner: { name, camera, isSpeaking } }: ShareView) => (
  <aside class={isSpeaking ? 'share-camera participant speaking' : 'share-camera participant'}>
    {camera && status === 'live' ? (
      <div class="media">
        <Film picture={camera} />
      </div>
    ) : (
      <p class="hint">{status === 'live' ? 'Camera off' : 'Share ended'}</p>
    )}
    <h3>
      <span class="name" dir="auto">
        {name}
      </span>
    </h3>
  </aside>
);
