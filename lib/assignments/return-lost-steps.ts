import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { type Clock, pause } from '../flow/clock.ts';
import type { ChannelVoice } from '../session/room-channel.ts';
import type { KnownStep } from './fold.ts';
import { contentOf } from './outgoing-steps.ts';

export type ReturningNeeds = {
  readonly clock: Clock;
  readonly voice: ChannelVoice;
  readonly device: string;
  readonly signal: AbortSignal;
  /** Whether the step is still lost: another device may have sent it meanwhile. */
  isLost(step: KnownStep): boolean;
};

/** Relays take some 240 frames a minute, and the person's own reading and writing needs most of them. */
const BETWEEN_STEPS_MS = 2000;
/** All members have the steps of a person who was removed. Most of them find that another one was quicker. */
const LONGEST_TURN_MS = 600_000;

/**
 * Sends steps again that a newcomer would miss, because they lie under an older key or relays have lost them. Steps of a person who
 * was removed go out in the message that carried them, which no other member could seal.
 */
export async function returnLostSteps(steps: readonly KnownStep[], needs: ReturningNeeds): Promise<void> {
  const sorted = steps.toSorted((a, b) => a.event.created_at - b.event.created_at);
  const own = sorted.filter(({ sealed }) => !sealed);
  const others = sorted.filter(({ sealed }) => sealed);
  await Promise.all([returnAll(own, needs), returnInTurn(others, needs)]);
}

/** Waits for a time that is another one on each device. */
async function returnInTurn(steps: readonly KnownStep[], needs: ReturningNeeds): Promise<void> {
  const [first] = steps;
  if (!first) return;
  const share = Number.parseInt(toHex(sha256(needs.device + first.event.id)).slice(0, 8), 16) / 2 ** 32;
  await pause(needs.clock, share * LONGEST_TURN_MS);
  await returnAll(steps, needs);
}

async function returnAll(steps: readonly KnownStep[], { clock, voice, signal, isLost }: ReturningNeeds): Promise<void> {
  for (const step of steps) {
    await pause(clock, BETWEEN_STEPS_MS);
    if (signal.aborted) return;
    if (!isLost(step)) continue;
    try {
      if (step.sealed) await voice.republish(step.sealed);
      else await voice.publish(await voice.seal(contentOf(step)));
    } catch (error) {
      // the next run finds the steps that are still missing
      console.info('A step of an assignment could not be sent again:', error);
    }
  }
}
