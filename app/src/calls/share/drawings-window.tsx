import { render } from 'preact';
import type { Life } from '../../../../lib/flow/life.ts';
import { type OwnWindow, writeWindow } from '../../shell/own-window.ts';
import type { SharedScreen } from '../call-tiles.ts';
import type { CallMarks } from './marks/call-marks.ts';
import { MarksCanvas } from './marks/marks-canvas.tsx';
import { Film } from './viewer/film.tsx';

/** A small window over everything else, in which whoever shares sees what others draw. */
export type DrawingsWindow = {
  readonly isOpen: boolean;
  toggle(): void;
};

export type DrawingsWindowNeeds = {
  readonly marks: CallMarks;
  /** What this person shares. */
  screen(): SharedScreen | undefined;
  onChange(listener: () => void): () => void;
};

const SIZE = { width: 360, height: 240 };
const NO_PICTURE = 'Live view paused while you share your whole screen, to avoid a mirror. Marks still show below.';

/** Null where windows cannot float. */
export function createDrawingsWindow(
  life: Pick<Life, 'onClose'>,
  page: Window,
  needs: DrawingsWindowNeeds,
): DrawingsWindow | null {
  const floating = (page as Partial<Pick<typeof globalThis, 'documentPictureInPicture'>>).documentPictureInPicture;
  if (!floating) return null;
  let own: OwnWindow | null = null;
  life.onClose(() => own?.close());

  async function open(host: DocumentPictureInPicture): Promise<void> {
    const opened = writeWindow(page, await host.requestWindow(SIZE), 'Drawings on your share');
    own = opened;
    const { body, onClose } = opened;
    function draw(): void {
      const screen = needs.screen();
      if (screen) render(<Drawings screen={screen} marks={needs.marks} />, body);
      else void opened.close();
    }
    body.className = 'share-drawings in-call';
    onClose(() => {
      own = null;
      render(null, body);
    });
    onClose(needs.onChange(draw));
    draw();
  }

  return {
    get isOpen() {
      return own !== null;
    },
    toggle() {
      if (own) void own.close();
      else open(floating).catch((error) => console.warn('There is no window for drawings:', error));
    },
  };
}

type DrawingsProps = { readonly screen: SharedScreen; readonly marks: CallMarks };

const Drawings = ({ screen: { picture, isMirror, shareId, aspect }, marks }: DrawingsProps) => (
  <div class="shared-picture">
    {isMirror || !picture.video.srcObject ? (
      <p class="hint">{NO_PICTURE}</p>
    ) : (
      <Film picture={picture.video.srcObject} />
    )}
    <MarksCanvas marks={marks} shareId={shareId} aspect={aspect} />
  </div>
);
