import type { Attempt } from '../../../../../../lib/flow/attempt.ts';
import type { OwnWindow } from '../../../../shell/own-window.ts';
import { stopWith } from '../picture/painted-share.ts';

/** A button for which the share waits. */
export type AwaitedPress = {
  readonly isAwaited: boolean;
  press(): void;
  wait(): Promise<void>;
};

export function createPress(attempt: Attempt, draw: () => void): AwaitedPress {
  let pressed: (() => void) | null = null;
  return {
    get isAwaited() {
      return pressed !== null;
    },
    press: () => pressed?.(),
    async wait() {
      const { promise, resolve } = Promise.withResolvers<void>();
      pressed = resolve;
      draw();
      await attempt.step(promise);
      pressed = null;
      draw();
    },
  };
}

export type CaptureSteps = {
  /** The engine lets pages capture only after a press in that very window. */
  readonly button: AwaitedPress;
  prepare?(): Promise<void>;
  capture(media: MediaDevices): Promise<MediaStream>;
  /** Throws what another press would not mend. */
  refused(error: unknown): Promise<void>;
};

/** Asks again and again, until the person has chosen something or closes the window. */
export async function captureOnPress(own: OwnWindow, attempt: Attempt, steps: CaptureSteps): Promise<MediaStream> {
  for (;;) {
    await steps.prepare?.();
    await steps.button.wait();
    const capturing = steps.capture(own.window.navigator.mediaDevices);
    capturing.then(
      (captured) => stopWith(own, captured),
      () => {},
    );
    try {
      return await attempt.step(capturing);
    } catch (error) {
      await attempt.step(steps.refused(error));
    }
  }
}
