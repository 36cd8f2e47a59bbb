import type { NostrEvent } from '../nostr/event.ts';
import { type ChannelReading, createChannelReading } from '../session/channel-reading.ts';
import type { RoomChannel } from '../session/room-channel.ts';

export type IncomingStep = {
  readonly event: NostrEvent;
  readonly device: string;
  /** Whoever comes into the room now finds it as well. */
  readonly isCurrent: boolean;
  readonly isLate: boolean;
};

export type IncomingStepsNeeds = {
  /** Of a room that is only watched: since when it is of interest, in whole seconds. Null reads everything. */
  since(): number | null;
  /** Those that relays had, in no order. */
  onStored(steps: readonly IncomingStep[]): void;
  onStep(step: IncomingStep): void;
};

const WATCHED_STEPS = 128;

/** What people do with the room's assignments, as it comes. */
export function createIncomingSteps(channel: RoomChannel, needs: IncomingStepsNeeds): ChannelReading {
  return createChannelReading<IncomingStep>(channel, {
    isWanted: ({ assignment }) => assignment !== undefined,
    read({ assignment, participant, device, isCurrent }) {
      const isLate = channel.isRemoved(participant) || !(isCurrent || channel.isMember(participant));
      return assignment ? { event: assignment, device, isCurrent, isLate } : null;
    },
    span() {
      const since = needs.since();
      return since === null ? null : { since, most: WATCHED_STEPS };
    },
    onStored: needs.onStored,
    onItem: needs.onStep,
  });
}
