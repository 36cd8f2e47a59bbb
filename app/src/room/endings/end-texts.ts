import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { Status } from '../../shell/status-line.ts';
import { type EndStage, spokenDuration, twoDigits } from './countdown.ts';

/** A time as this device shows it, such as "Sun 3 Jan, 14:05". */
export function formatRoomTime(seconds: Seconds): string {
  const at = new Date(seconds * 1000);
  const [weekday, month] = at.toDateString().split(' ');
  return `${weekday} ${at.getDate()} ${month}, ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

export const roomEndedText = (endsAt: Seconds): string => `This conference room ended on ${formatRoomTime(endsAt)}.`;

/** Tells a person who hands on a room’s link what becomes of the room. Null where it lasts. */
export function linkEndText(endsAt: Seconds | null, destruct: boolean): string | null {
  if (endsAt === null) return destruct ? 'This room self-destructs if it is ended for everyone.' : null;
  const then = destruct
    ? 'This room self-destructs then: its link stops working and every member’s app deletes it.'
    : 'This is a conference room: its link stops working then, and its messages are wiped from relays that honour expiry.';
  return `Ends ${formatRoomTime(endsAt)}. ${then}`;
}

export const ENDED_BY_KEEPER = 'This room was ended by the person who started it.';
export const ENDED_BY_YOU = 'You ended this room for everyone. Its invite link no longer works.';

export const WHAT_ENDS = 'Everyone is taken out and every invite link stops working.';

/** Said once, when a room that destroys itself comes nearer to its end. */
export function destructStageNotice(stage: EndStage, secondsLeft: number): string | null {
  if (stage === 'final') return 'This room self-destructs in under a minute. Save anything you need now.';
  const isNear = stage === 'amber' || stage === 'red';
  return isNear ? `This room self-destructs in ${spokenDuration(secondsLeft)}.` : null;
}

/** The answer to a keeper who wants a room destroyed that had already ended unnoticed. */
export const ENDED_BEFORE =
  'This room had already ended for everyone, so people keep what they already received. This device keeps it, too.';

/** Why a saved room takes no messages any more. */
export function whyOver({ endsAt, endedAt }: Pick<SavedRoom, 'endsAt' | 'endedAt'>): string {
  const isByTime = endsAt !== undefined && (endedAt ?? endsAt) >= endsAt;
  return isByTime ? roomEndedText(endsAt) : ENDED_BY_KEEPER;
}

/** The status line after a room of the person has just destroyed itself. */
export const DESTRUCT_STATUS = {
  due: {
    kind: 'problem',
    text: 'The time of this room is over. If the clock still says so in two minutes, it is deleted from this device.',
  },
  erasing: { kind: 'progress', text: 'This room has ended for everyone. Deleting it from this device…' },
  unfinished: {
    kind: 'problem',
    text:
      'This room has ended for everyone. Some of it could not be deleted yet, so this device keeps what it needs and will try ' +
      'again by itself.',
  },
} as const satisfies Readonly<Record<string, Status>>;

export const SELF_DESTRUCT_EXPLANATION =
  'When this room self-destructs, Quendle deletes it from every member’s devices, asks the relays to delete its messages, and ' +
  'asks the file server to delete the files each device shared. Someone could still have kept a copy, and some relays and file ' +
  'servers ignore deletion requests.';

/** The text about relays that have been silent for a month. */
export const gaveUpText = (relays: readonly string[]): string =>
  'What you wrote in a room that is gone could not be deleted everywhere. These relays have not answered for 30 days: ' +
  `${[...new Set(relays)].map((relay) => new URL(relay).host).join(', ')}.`;

export const selfDestructedText = (at: Seconds): string => `A room self-destructed · ${formatRoomTime(at)}`;
