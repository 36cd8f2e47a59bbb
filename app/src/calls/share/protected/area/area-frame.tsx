import { render } from 'preact';
import type { Crop } from '../../../camera/worker/auto-framer.ts';
import { plainShare } from '../../plain-share.ts';
import { captureOnPress, createPress } from '../windows/capture-on-press.ts';
import { DrawingBoard } from '../windows/drawing-board.tsx';
import type { Corner } from '../windows/grip.tsx';
import { ScreenFrame } from '../windows/screen-frame.tsx';
import { AreaButtons } from './area-buttons.tsx';
import type { ChooseArea } from './choose-area.ts';
import { cropShare } from './cropped-share.ts';
import { frameMoves } from './frame-moves.ts';

const SIGNS: Readonly<Record<Corner, string>> = { nw: '⤢', ne: '⤡', sw: '⤡', se: '⤢' };

const UNKNOWN_SCREEN =
  'Quendle could not tell which screen the frame is on, so nothing was shared. Share the whole screen instead.';

type Frame = {
  /** It lies on one screen as a whole. */
  readonly fits: boolean;
  readonly area: Crop | null;
  readonly isPlaced: boolean;
  /** Null before it is shared. */
  readonly shareId: string | null;
  readonly isDrawing: boolean;
};

/** The window is a frame on the real screen: what is seen through it is shared. The desktop knows where it stands. */
export const shareByFrame: ChooseArea = async (own, attempt, needs, changed) => {
  const { page, clock, desktop, boxes, marks, failed } = needs;
  const { window, body, onClose } = own;
  const act = desktop.shareAreaAction;
  const moves = frameMoves(window, act);
  const start = createPress(attempt, draw);
  const pen = marks.openPen(() => frame.shareId ?? '');
  let frame: Frame = { fits: true, area: null, isPlaced: true, shareId: null, isDrawing: false };

  function change(next: Partial<Frame>): void {
    frame = { ...frame, ...next };
    if (next.area !== undefined) changed(next.area);
    draw();
  }

  function draw(): void {
    const { fits, shareId, isDrawing } = frame;
    const isShared = shareId !== null;
    const buttons = (
      <AreaButtons
        isShared={isShared}
        isDrawing={isDrawing}
        toggleDrawing={toggleDrawing}
        close={() => void own.close()}
        steps={isShared ? [] : [{ label: 'Start sharing', button: start, isOff: !fits }]}
        showProgram={() => act('owner')}
      />
    );
    render(
      <ScreenFrame
        class="share-area"
        moves={moves}
        buttons={buttons}
        resizes="Resize sharing area"
        signs={SIGNS}
        label={{
          text: '⠿ Move',
          name: 'Move sharing area with arrow keys',
          title: 'Drag this bar to move the sharing area',
        }}
      >
        <DrawingBoard
          marks={marks}
          pen={pen}
          isDrawing={isDrawing}
          isCutOut
          name="Draw on the sharing area"
          shareId={shareId ?? ''}
        />
        <p class="in-call" role="status">
          {says(frame, boxes?.isHidden === true)}
        </p>
      </ScreenFrame>,
      body,
    );
  }

  function toggleDrawing(): void {
    change({ isDrawing: !frame.isDrawing });
    act('drawing', frame.isDrawing);
    act('passthrough', false);
  }

  body.className = 'screen-tool';
  onClose(() => render(null, body));
  onClose(desktop.onShareAreaState((area) => change({ area })));
  onClose(desktop.onShareAreaCheck(({ fits }) => change({ fits })));
  if (boxes) onClose(boxes.onChange(draw));
  // what is seen through the frame can be used, too
  window.addEventListener('mousemove', ({ target }) =>
    act('passthrough', !frame.isDrawing && !moves.isHeld && (target as Element).matches('.drawing-board')),
  );
  change({ fits: (await attempt.step(desktop.shareAreaCheck()))?.fits !== false });

  const captured = await captureOnPress(own, attempt, {
    button: start,
    async prepare() {
      const isArmed = await attempt.step(desktop.armShareArea());
      if (!isArmed) throw new Error('The sharing frame is unavailable. Try again.');
    },
    capture: () => plainShare(window.navigator, true).start(),
    async refused(error) {
      const check = await desktop.shareAreaCheck();
      if (check?.refusal === 'source') throw new Error(UNKNOWN_SCREEN);
      // otherwise the person moves the frame and tries again
      if (check?.refusal !== 'placement') throw error;
    },
  });
  const area = await attempt.step(desktop.shareAreaState());
  if (!area) throw new Error('Keep the whole sharing frame on one monitor.');
  change({ area });
  const { stream, id } = await attempt.step(
    cropShare(own, captured, {
      clock,
      document: page.document,
      boxes,
      failed,
      area: () => frame.area,
      placed: (isPlaced) => change({ isPlaced }),
    }),
  );
  change({ shareId: id });
  return stream;
};

function says({ shareId, fits, area, isPlaced }: Frame, isHidden: boolean): string {
  if (shareId === null) {
    return fits ? 'Drag the bar to move · Drag a corner to resize' : 'Move the whole frame onto one screen to share it';
  }
  if (isHidden) return 'Hidden: people see a cover · Show it from the call window';
  return area && isPlaced
    ? 'Sharing inside this frame · Drag corners to resize'
    : 'Keep the frame on its original monitor';
}
