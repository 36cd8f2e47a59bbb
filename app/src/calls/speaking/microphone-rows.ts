import { clamp } from '../../../../lib/clamp.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import type { PersonLabel } from '../../conversation/log/person-label.ts';
import type { Sound } from './create-speaking.ts';

/** What comes from one person's microphone. */
export type MicrophoneRow = {
  readonly participant: string;
  readonly label: string;
  readonly isSelf: boolean;
  readonly state: string;
  /** How much of the bar is filled, in per cent. */
  readonly level: number;
  /** A line through a box of 128 by 24. */
  readonly trace: string;
};

/** Far below speech: here one sees whether a microphone gives anything at all. */
const HEARD = 0.005;
const [WIDTH, MIDDLE] = [128, 12];
const SILENCE = `M0 ${MIDDLE}H${WIDTH}`;

/** Everybody on the call, this person first. */
export function microphoneRows(
  participants: readonly Participant[],
  labels: PersonLabel,
  callId: string,
  soundOf: (participant: string) => Sound | null,
  maySpeak: (participant: string) => boolean,
): readonly MicrophoneRow[] {
  const [self] = participants;
  return participants.flatMap((person) => {
    if (person.call?.id !== callId) return [];
    const { participant } = person;
    const sound = soundOf(participant);
    const problem = maySpeak(participant) ? silenceOf(person) : 'Listen only';
    const isHeard = !problem && sound !== null && sound.level >= HEARD;
    return {
      participant,
      label: person === self ? 'You' : labels(participant),
      isSelf: person === self,
      state: problem ?? (isHeard ? 'Speaking' : sound ? 'Quiet' : 'Waiting'),
      level: problem ? 0 : Math.round(Math.min(1, Math.sqrt(sound?.level ?? 0) * 2) * 100),
      trace: isHeard ? traceOf(sound.waveform) : SILENCE,
    };
  });
}

/** Why nobody can hear them, by what their devices say. */
function silenceOf({ tracks, mic }: Participant): string | null {
  const spoken = tracks.find(({ role, device }) => role === 'mic' && (mic === null || device === mic));
  if (!spoken) return 'Off';
  return spoken.muted ? 'Muted' : null;
}

function traceOf(waveform: readonly number[]): string {
  const points = waveform.map((value, place) => {
    const x = (place * WIDTH) / (waveform.length - 1);
    const y = MIDDLE - clamp(4 * value, -1, 1) * (MIDDLE - 1);
    return `${x.toFixed(1)},${y.toFixed(1)}`;
  });
  return `M${points.join('L')}`;
}
