import type { Clock } from '../../../../../../lib/flow/clock.ts';
import type { Life } from '../../../../../../lib/flow/life.ts';
import type { Crop } from '../../../camera/worker/auto-framer.ts';
import type { RedactionBoxes } from '../boxes/boxes.ts';
import { covered, sizeOf } from '../picture/cover-paint.ts';
import { inPixels, sentSize } from '../picture/crop.ts';
import { paintShare, screenOf } from '../picture/painted-share.ts';
import { cover, PASS, scaleRedaction } from '../picture/plan.ts';
import { watchSource } from '../picture/source-watch.ts';

export type CroppedShareNeeds = {
  readonly clock: Clock;
  readonly document: Document;
  /** Null where the desktop has none. */
  readonly boxes: RedactionBoxes | null;
  /** Null while it is not known. */
  area(): Crop | null;
  /** Told when others see it no longer, and when they see it again. */
  placed(isPlaced: boolean): void;
  failed(error: unknown): void;
};

export type CroppedShare = {
  readonly stream: MediaStream;
  /** By which others draw on it. */
  readonly id: string;
  /** The person has chosen the area anew, with the picture before their eyes. */
  confirm(): void;
};

/** Shares an area of a screen, for as long as the screen is the one on which it was chosen. */
export async function cropShare(life: Life, captured: MediaStream, needs: CroppedShareNeeds): Promise<CroppedShare> {
  const { clock, document, boxes, placed, failed } = needs;
  const screen = screenOf(captured);
  const planOf = (await boxes?.plan(screen)) ?? (() => PASS);
  const watch = watchSource(screen);
  let isPlaced = true;

  const { stream, started, paint } = paintShare(life, captured, {
    clock,
    failed,
    canvas: document.createElement('canvas'),
    pictureOf(frame, drawn) {
      const plan = planOf(frame, drawn);
      const area = needs.area();
      const isNow = frame === null || (area !== null && watch.isKnown(frame));
      if (isNow !== isPlaced) placed(isNow);
      isPlaced = isNow;
      if (plan.mode === 'cover') return covered(plan);
      if (!frame || !area || !isNow) return covered(cover('geometry'));
      const part = inPixels(area, sizeOf(frame));
      const size = sentSize(part);
      return { plan: scaleRedaction(plan, part, size), size, part: area };
    },
  });
  if (boxes) life.onClose(boxes.onHide(paint));
  await started;
  return { stream, id: screenOf(stream).id, confirm: watch.confirm };
}
