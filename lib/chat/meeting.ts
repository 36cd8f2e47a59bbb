import type { Seconds } from '../flow/clock.ts';
import type { OperationOf } from './control-message.ts';

/** While a meeting is on, only speakers are heard in the room's calls. */
export type Meeting = Pick<OperationOf<'meeting'>, 'on' | 'speakers' | 'version'>;

export type RecordingState = 'off' | 'unconfirmed' | 'on';

/** A running recording announces itself every few minutes. */
const UNCONFIRMED_AFTER_SECONDS = 15 * 60;
const OVER_AFTER_SECONDS = 12 * 60 * 60;

export const maySpeak = ({ on, speakers }: Meeting, participant: string): boolean =>
  !on || speakers.includes(participant.toLowerCase());

/** `leastVersion` is higher than every version that the room has. */
export function setSpeaker(meeting: Meeting, participant: string, speaks: boolean, leastVersion: number): Meeting {
  const key = participant.toLowerCase();
  const others = meeting.speakers.filter((speaker) => speaker !== key);
  return { ...next(meeting, leastVersion), speakers: speaks ? [...others, key].sort() : others };
}

export const setMeetingOn = (meeting: Meeting, on: boolean, leastVersion: number): Meeting => ({
  ...next(meeting, leastVersion),
  on,
});

const next = (meeting: Meeting, leastVersion: number): Meeting => ({
  ...meeting,
  version: Math.max(leastVersion, meeting.version + 1),
});

export function recordingState(isOn: boolean, lastHeardAt: Seconds, now: Seconds): RecordingState {
  const silence = now - lastHeardAt;
  if (!isOn || silence > OVER_AFTER_SECONDS) return 'off';
  return silence > UNCONFIRMED_AFTER_SECONDS ? 'unconfirmed' : 'on';
}
