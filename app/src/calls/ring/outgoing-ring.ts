import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { OwnCall } from '../own-call.ts';
import { RING_SECONDS } from './ring-decider.ts';

/** The state of a member who is called and has not come. `unopened`: they were invited to the chat, and it rings nowhere yet. */
export type OutgoingRing = 'ringing' | 'unanswered' | 'unopened';

/** Follows whether the other person of a private chat comes to the call. */
export type CalledPerson = {
  readonly participant: string;
  /** Null from the moment that they have come. */
  ring(): OutgoingRing | null;
  /** To be called when a member came or went. */
  follow(): void;
  close(): void;
};

type CalledPersonNeeds = {
  readonly own: Pick<OwnCall, 'since' | 'others'>;
  readonly clock: Clock;
  /** Whether the member has been in the chat. */
  hasOpened(): boolean;
  /** It rings no longer. */
  onEnd(): void;
};

export function createCalledPerson(
  participant: string,
  { own, clock, hasOpened, onEnd }: CalledPersonNeeds,
): CalledPerson {
  let hasCome = false;
  let stopWaiting = () => {};
  const left = () => own.since + RING_SECONDS - nowSeconds(clock);
  return {
    participant,
    ring() {
      if (hasCome) return null;
      if (!hasOpened()) return 'unopened';
      return left() > 0 ? 'ringing' : 'unanswered';
    },
    follow() {
      stopWaiting();
      hasCome ||= own.others.some((other) => other.participant === participant);
      if (!hasCome && left() > 0) stopWaiting = clock.later(onEnd, left() * 1000);
    },
    close: () => stopWaiting(),
  };
}
