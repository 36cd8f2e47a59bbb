/*
 * Puts a painted picture in place of a plain share, so that others get what the plan for the boxes
 * lets through. start() readies the boxes, captures, gets a planning function for that screen and
 * hands it to paintShare, which asks it for every painting. One life holds all that has to end,
 * and closing it runs the closers from the last added to the first. When start() rejects, the
 * caller still has to call stop().
 */
import { type Clock, pause } from '../../../../../../lib/flow/clock.ts';
import { createLife } from '../../../../../../lib/flow/life.ts';
import { FULL_FRAME } from '../../../camera/worker/auto-framer.ts';
import type { ShareSource } from '../../own-share.ts';
import { wouldMirrorItself } from '../../self-mirror.ts';
import { sizeOf } from '../picture/cover-paint.ts';
import { paintShare, screenOf, stopWith } from '../picture/painted-share.ts';
import type { RedactionBoxes } from './boxes.ts';
import { COVER_WORDS, NO_PICTURE } from './cover-words.ts';

export type RedactedShareNeeds = {
  readonly document: Document;
  readonly clock: Clock;
  readonly boxes: RedactionBoxes;
  /** Why others see nothing at the moment, or null. */
  note(text: string | null): void;
  failed(error: unknown): void;
};

const PATIENCE_MS = 3000;

/** Shares the same, but for what lies below the person's boxes. */
export function redactedShare(plain: ShareSource, needs: RedactedShareNeeds): ShareSource {
  const { document, clock, boxes, note, failed } = needs;
  const life = createLife();
  let screen: MediaStreamTrack | null = null;
  let noted: string | null = null;
  let isLate = false;

  // Planning happens many times a second, so the text is passed on only when it differs from the
  // last.
  function say(text: string | null): void {
    if (text === noted) return;
    noted = text;
    note(text);
  }

  // runs last: what was hidden stays so until the capture has ended
  life.onClose(() => {
    plain.stop();
    boxes.hide(false);
    say(null);
  });

  return {
    async start() {
      await boxes.begin();
      // Bound to the life before anything else can fail, so stop() also ends a capture whose plan
      // was refused.
      const captured = stopWith(life, await plain.start());
      screen = screenOf(captured);
      const planOf = await boxes.plan(screen);
      const share = paintShare(life, captured, {
        clock,
        canvas: document.createElement('canvas'),
        failed,
        pictureOf(frame, drawn) {
          const plan = planOf(frame, drawn);
          // Without a frame the canvas is covered whatever the plan says, so its reason is not
          // told. Until the wait in start() is over, nothing is said at all.
          if (frame) say(plan.mode === 'cover' ? COVER_WORDS[plan.reason] : null);
          else if (isLate) say(NO_PICTURE);
          return { plan, part: FULL_FRAME, size: frame && sizeOf(frame) };
        },
      });
      // Paints the moment hiding changes, instead of at the next regular look.
      life.onClose(boxes.onHide(share.paint));
      // Returns the stream after three seconds even without a frame. Covers go out until one
      // comes.
      await Promise.race([share.started, pause(clock, PATIENCE_MS)]);
      isLate = true;
      return share.stream;
    },
    stop: () => void life.close(),
    isMirror: (ownWindows) => screen !== null && wouldMirrorItself(screen.getSettings(), ownWindows),
  };
}
