import type { SavedRoom } from '../../records/saved-room.ts';
import { type EndStage, spokenDuration, twoDigits } from './countdown.ts';

/** Whole seconds, in the time of this device, such as "Sun 3 Jan, 14:05". */
export function formatRoomTime(seconds: number): string {
  const at = new Date(seconds * 1000);
  const [weekday, month] = at.toDateString().split(' ');
  return `${weekday} ${at.getDate()} ${month}, ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

export const roomEndedText = (endsAt: number): string => `This conference room ended on ${formatRoomTime(endsAt)}.`;

export const ENDED_BY_KEEPER = 'This room was ended by the person who started it.';
export const ENDED_BY_YOU = 'You ended this room for everyone. Its invite link no longer works.';

/** Said once, when a room that destroys itself comes nearer to its end. */
export function destructStageNotice(stage: EndStage, secondsLeft: number): string | null {
  if (stage === 'final') return 'This room self-destructs in under a minute. Save anything you need now.';
  const isNear = stage === 'amber' || stage === 'red';
  return isNear ? `This room self-destructs in ${spokenDuration(secondsLeft)}.` : null;
}

/** Why nobody can write any more in a saved room. */
export function whyOver({ endsAt, endedAt }: Pick<SavedRoom, 'endsAt' | 'endedAt'>): string {
  const isByTime = endsAt !== undefined && (endedAt ?? endsAt) >= endsAt;
  return isByTime ? roomEndedText(endsAt) : ENDED_BY_KEEPER;
}
