import type { Clock } from '../../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../../lib/message-of.ts';
import { SEGMENTER_RETRY_DELAYS_MS } from '../blur-settings.ts';
import type { CutOutStatus } from '../camera-orders.ts';
import type { Mask } from './mask.ts';
import { MaskSmoother } from './mask-smoother.ts';

/** Tells the person in a picture from what is behind them. */
export type Segmenter = { segment(picture: CanvasImageSource): Promise<Mask>; close(): void };

export type PersonFinderNeeds = {
  readonly clock: Clock;
  loadSegmenter(): Promise<Segmenter>;
  onChange(): void;
};

const MOST_FAILURES = 5;
/** So many pictures in a row must work before it is believed again. */
const TRUSTED_AFTER = 30;

/** Finds the person in frame after frame. What fails is loaded anew, again and again. */
export class PersonFinder {
  readonly #needs: PersonFinderNeeds;
  readonly #smoother = new MaskSmoother();
  #segmenter: Segmenter | null = null;
  #status: CutOutStatus = 'idle';
  #error: string | null = null;
  #untrustworthy = false;
  #isWanted = false;
  #failures = 0;
  #successes = 0;
  #retries = 0;
  #stopWaiting = () => {};

  constructor(needs: PersonFinderNeeds) {
    this.#needs = needs;
  }

  get status() {
    return this.#status;
  }

  get error() {
    return this.#error;
  }

  get untrustworthy() {
    return this.#untrustworthy;
  }

  /** With each choice of the person, what had failed gets its chance at once. */
  want(isWanted: boolean): void {
    this.#isWanted = isWanted;
    this.#stopWaiting();
    this.#retries = 0;
    if (this.#status === 'degraded') {
      this.#untrustworthy = false;
      this.#change('idle');
    }
    if (isWanted && this.#status === 'idle') void this.#load();
  }

  /** Null while nobody can be told from the room. */
  async find(picture: CanvasImageSource): Promise<Mask | null> {
    if (!this.#segmenter) return null;
    try {
      const mask = await this.#segmenter.segment(picture);
      this.#failures = 0;
      this.#successes += 1;
      if (this.#successes >= TRUSTED_AFTER) {
        this.#retries = 0;
        this.#untrustworthy = false;
      }
      return this.#smoother.push(mask);
    } catch (error) {
      this.#failures += 1;
      this.#successes = 0;
      if (this.#failures >= MOST_FAILURES) this.#fail(error);
      return null;
    }
  }

  async #load(): Promise<void> {
    this.#change('loading');
    try {
      this.#segmenter = await this.#needs.loadSegmenter();
      this.#failures = 0;
      this.#successes = 0;
      this.#change('ready');
    } catch (error) {
      this.#fail(error);
    }
  }

  #fail(error: unknown): void {
    console.warn('The person could not be cut out of the picture:', error);
    this.#segmenter?.close();
    this.#segmenter = null;
    this.#smoother.reset();
    this.#error = messageOf(error);
    this.#untrustworthy = true;
    if (this.#isWanted) {
      const wait = SEGMENTER_RETRY_DELAYS_MS[this.#retries] ?? SEGMENTER_RETRY_DELAYS_MS[3];
      this.#retries += 1;
      this.#stopWaiting = this.#needs.clock.later(() => void this.#load(), wait);
    }
    this.#change('degraded');
  }

  #change(status: CutOutStatus): void {
    this.#status = status;
    this.#needs.onChange();
  }
}
