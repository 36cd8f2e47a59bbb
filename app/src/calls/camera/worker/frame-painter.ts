import type { Clock } from '../../../../../lib/flow/clock.ts';
import type { CameraChoices, CameraPath } from '../camera-orders.ts';
import { type Canvas, type CreateCanvas, fittedCanvas, type ScratchCanvas, type Size } from '../canvas-probe.ts';
import { AutoFramer, FULL_FRAME, personBounds } from './auto-framer.ts';
import { type Backdrop, BackgroundBlurPipeline } from './background-pipeline.ts';
import { drawPart } from './draw-part.ts';
import { drawFaceCover } from './face-cover.ts';
import { createFrameCopy } from './frame-copy.ts';
import { PersonFinder, type Segmenter } from './person-finder.ts';

export type FramePainterNeeds = {
  readonly clock: Clock;
  readonly createCanvas: CreateCanvas;
  loadSegmenter(): Promise<Segmenter>;
  /** It may show nothing until it has loaded. */
  openBackdrop(choices: Pick<CameraChoices, 'background' | 'fish'>): Backdrop;
  onChange(): void;
};

/** Null where the frame may be seen as it is. */
export type Painted = { readonly path: CameraPath; readonly picture: Canvas | null };

/** Draws what others see in place of a frame, as the person has chosen. */
export class FramePainter {
  readonly finder: PersonFinder;
  readonly background: BackgroundBlurPipeline;
  readonly #needs: FramePainterNeeds;
  readonly #framer = new AutoFramer();
  readonly #copy;
  #choices: CameraChoices | null = null;
  #stage: ScratchCanvas | null = null;

  constructor(needs: FramePainterNeeds) {
    this.#needs = needs;
    this.#copy = createFrameCopy(needs.createCanvas);
    this.finder = new PersonFinder(needs);
    this.background = new BackgroundBlurPipeline(needs.createCanvas);
  }

  async paint(frame: CanvasImageSource, size: Size, choices: CameraChoices): Promise<Painted> {
    const { createCanvas, clock } = this.#needs;
    const { mode, framing, facePrivacy } = choices;
    if (choices !== this.#choices) this.#choose(choices);
    if (mode === 'off' && facePrivacy === 'off') return { path: 'passthrough', picture: null };
    this.#stage = fittedCanvas(createCanvas, this.#stage, size);
    const { canvas, ctx } = this.#stage;
    if (facePrivacy !== 'off') {
      drawFaceCover(ctx, size);
      return { path: 'cover', picture: canvas };
    }
    const picture = frame instanceof VideoFrame ? await this.#copy(frame) : frame;
    const mask = await this.finder.find(picture);
    const crop = framing ? this.#framer.next(mask && personBounds(mask)) : FULL_FRAME;
    ctx.reset();
    drawPart(ctx, picture, size, crop);
    return { path: this.background.render(this.#stage, mask && { mask, crop }, clock.steadyMs()), picture: canvas };
  }

  #choose(choices: CameraChoices): void {
    const before = this.#choices;
    this.#choices = choices;
    const { mode, strength, background, fish, framing, facePrivacy } = choices;
    this.background.strength = strength;
    // each of these gives a cut-out that has failed another chance
    if (mode !== before?.mode || facePrivacy !== before.facePrivacy) {
      this.finder.want(mode !== 'off' && facePrivacy === 'off');
    }
    if (!framing) this.#framer.reset();
    if (mode !== 'replace') this.background.backdrop = null;
    else if (!this.background.backdrop || background !== before?.background || fish !== before.fish) {
      this.background.backdrop = this.#needs.openBackdrop(choices);
    }
  }
}
