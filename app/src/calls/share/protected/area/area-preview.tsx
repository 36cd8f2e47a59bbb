import { render } from 'preact';
import type { Size } from '../../../camera/canvas-probe.ts';
import { type Crop, FULL_FRAME } from '../../../camera/worker/auto-framer.ts';
import { captureOnPress, createPress } from '../windows/capture-on-press.ts';
import { CaptureWindow, pictureSize } from '../windows/capture-window.tsx';
import { DrawingBoard } from '../windows/drawing-board.tsx';
import { CORNERS, type Corner } from '../windows/grip.tsx';
import { Region, regionMoves } from '../windows/region.tsx';
import { AreaButtons } from './area-buttons.tsx';
import type { ChooseArea } from './choose-area.ts';
import { type CroppedShare, cropShare } from './cropped-share.ts';

/** Of the picture itself. */
const SMALLEST_PX = 64;

const SHARED = 'Sharing the area inside the blue box · Move it at any time';
const CHANGED = 'The screen has changed, and others see a cover. Move the box to go on.';

type Choice = {
  readonly captured: MediaStream | null;
  /** Of its picture, once that is there. */
  readonly size: Size | null;
  readonly area: Crop;
  readonly share: CroppedShare | null;
  readonly isDrawing: boolean;
  readonly says: string;
};

const HANDLES = (Object.keys(CORNERS) as readonly Corner[]).map((corner) => ({
  corner,
  name: `Resize shared area from ${CORNERS[corner]}`,
  sign: '',
}));

/** Where no program may place its windows, the person draws a box on a picture of their screen. */
export const shareByPreview: ChooseArea = async (own, attempt, needs, changed) => {
  const { page, clock, desktop, boxes, marks, failed } = needs;
  const { window, body, onClose } = own;
  const [choose, start] = [createPress(attempt, draw), createPress(attempt, draw)];
  const pen = marks.openPen(() => choice.share?.id ?? '');
  let choice: Choice = {
    captured: null,
    size: null,
    area: FULL_FRAME,
    share: null,
    isDrawing: false,
    says: 'Only the area inside the blue box is shared',
  };

  function change(next: Partial<Choice>): void {
    choice = { ...choice, ...next };
    draw();
  }

  const moves = regionMoves({
    picture: () => pictureSize(window),
    area: () => choice.area,
    change(area) {
      choice.share?.confirm();
      changed(area);
      change({ area });
    },
    least() {
      const { width, height } = choice.size ?? { width: SMALLEST_PX, height: SMALLEST_PX };
      return { width: Math.min(1, SMALLEST_PX / width), height: Math.min(1, SMALLEST_PX / height) };
    },
  });

  function draw(): void {
    const { captured, size, area, share, isDrawing, says } = choice;
    const buttons = (
      <>
        <h2>Share an area</h2>
        <AreaButtons
          isShared={share !== null}
          isDrawing={isDrawing}
          close={() => void own.close()}
          steps={[
            ...(captured ? [] : [{ label: 'Choose a screen', button: choose }]),
            ...(share ? [] : [{ label: 'Share this area', button: start }]),
          ]}
          toggleDrawing={() => change({ isDrawing: !choice.isDrawing })}
          showProgram={() => desktop.shareAreaAction('owner')}
        />
      </>
    );
    const region = (
      <Region
        class="shared-area"
        name="Shared area; arrow keys move it"
        area={area}
        moves={moves}
        corners={isDrawing ? [] : HANDLES}
      >
        {share && (
          <DrawingBoard
            marks={marks}
            pen={pen}
            isDrawing={isDrawing}
            shareId={share.id}
            name="Draw on the shared area"
          />
        )}
      </Region>
    );
    render(
      <CaptureWindow
        buttons={buttons}
        captured={captured}
        size={size}
        resized={(size) => change({ size })}
        hint="Choose a screen, then drag a box around what to share."
        regions={region}
      >
        <p role="status">{says}</p>
      </CaptureWindow>,
      body,
    );
  }

  onClose(() => render(null, body));
  changed(FULL_FRAME);
  const captured = await captureOnPress(own, attempt, {
    button: choose,
    async prepare() {
      const isArmed = await attempt.step(desktop.armShareArea());
      if (!isArmed) throw new Error('The sharing window is unavailable. Try again.');
    },
    capture: (media) => media.getDisplayMedia({ video: true }),
    refused: async () => change({ says: 'No screen was chosen' }),
  });
  change({ captured, says: 'Drag the box or its corners · Only the area inside it is shared' });
  await start.wait();
  const share = await attempt.step(
    cropShare(own, captured, {
      clock,
      document: page.document,
      boxes,
      failed,
      area: () => choice.area,
      placed: (isPlaced) => change({ says: isPlaced ? SHARED : CHANGED }),
    }),
  );
  change({ share, says: SHARED });
  return share.stream;
};
