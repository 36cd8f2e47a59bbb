import { type Clock, pause } from '../flow/clock.ts';
import type { ChannelVoice } from '../session/room-channel.ts';
import type { KnownStep } from './fold.ts';
import { contentOf } from './outgoing-steps.ts';

export type ReturningNeeds = {
  readonly clock: Clock;
  readonly voice: ChannelVoice;
  readonly signal: AbortSignal;
  /** Whether the step is still lost: another device may have sent it meanwhile. */
  isLost(step: KnownStep): boolean;
};

/** Relays take some 240 frames a minute, and the person's own reading and writing needs most of them. */
const BETWEEN_STEPS_MS = 2000;

/** Sends steps again that a newcomer would miss, because they lie under an older key or relays have lost them. */
export async function returnLostSteps(steps: readonly KnownStep[], needs: ReturningNeeds): Promise<void> {
  const { clock, voice, signal, isLost } = needs;
  for (const step of steps.toSorted((a, b) => a.event.created_at - b.event.created_at)) {
    await pause(clock, BETWEEN_STEPS_MS);
    if (signal.aborted) return;
    if (!isLost(step)) continue;
    try {
      await voice.publish(await voice.seal(contentOf(step)));
    } catch (error) {
      // the next run finds the steps that are still missing
      console.info('A step of an assignment could not be sent again:', error);
      return;
    }
  }
}
