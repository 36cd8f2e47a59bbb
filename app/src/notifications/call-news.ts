import type { Seconds } from '../../../lib/flow/clock.ts';
import type { RoomCall } from '../../../lib/session/people-view.ts';
import type { PersonLabel } from '../conversation/log/person-label.ts';

/** A call that somebody in a room is on. */
export type CallNews = {
  readonly roomId: string;
  readonly title: string;
  readonly call: RoomCall;
  /** How long it has lasted. */
  readonly seconds: Seconds;
  /** The person is on it, with whichever device. */
  readonly isAnswered: boolean;
  readonly nameOf: PersonLabel;
};
