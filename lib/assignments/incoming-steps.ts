import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type ChannelReading, createChannelReading } from '../session/channel-reading.ts';
import type { RoomChannel } from '../session/room-channel.ts';

export type IncomingStep = {
  readonly event: NostrEvent;
  readonly device: string;
  /** A member who comes into the room now can read the step, too. */
  readonly isCurrent: boolean;
  readonly isLate: boolean;
  /** The message that carried the step. Absent for a step that this device has just sent. */
  readonly sealed?: NostrEvent;
};

export type IncomingStepsNeeds = {
  /** Only steps since then are read, in whole seconds. Null reads all steps. */
  since(): Seconds | null;
  /** Hears the steps that relays had stored, in no order. */
  onStored(steps: readonly IncomingStep[]): void;
  onStep(step: IncomingStep): void;
};

const WATCHED_STEPS = 128;

/** Reads the steps of the room's assignments as they arrive. */
export function createIncomingSteps(channel: RoomChannel, needs: IncomingStepsNeeds): ChannelReading {
  return createChannelReading<IncomingStep>(channel, {
    isWanted: ({ assignment }) => assignment !== undefined,
    read({ assignment, participant, device, isCurrent, sealed }) {
      const isLate = channel.isRemoved(participant) || !(isCurrent || channel.isMember(participant));
      return assignment ? { event: assignment, device, isCurrent, isLate, sealed } : null;
    },
    span() {
      const since = needs.since();
      return since === null ? null : { since, most: WATCHED_STEPS };
    },
    onStored: needs.onStored,
    onItem: needs.onStep,
  });
}
