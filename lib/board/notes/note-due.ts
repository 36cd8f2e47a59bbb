import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { SaidNote } from '../store/sent-rows.ts';

export type NoteStanding = {
  readonly epoch: number;
  /** Whole seconds. */
  readonly now: number;
  /** The person's present word for this device. */
  readonly credentialId: string;
  /** The hash of the state vector as it is now, and since when. */
  readonly sh: string;
  readonly changedAt: number;
};

const PAUSE_SECONDS = 3600;
const QUIET_SECONDS = 60;

/**
 * In how many seconds this device has to tell the others how the board looks here: at once when it has come into the epoch or has a new
 * credential, later when the board has changed. Null when there is nothing to tell.
 */
export function memberNoteDue(
  { noteDue, memberNote, snapshotNote }: Pick<BoardCounters, 'noteDue' | 'memberNote' | 'snapshotNote'>,
  { epoch, now, credentialId, sh, changedAt }: NoteStanding,
): number | null {
  const said: SaidNote[] = [memberNote, snapshotNote].filter((note) => note !== undefined);
  const latest = said.filter((note) => note.epoch === epoch).toSorted((a, b) => b.at - a.at)[0];
  if (noteDue?.epoch === epoch || latest?.credentialId !== credentialId) return 0;
  if (latest.sh === sh) return null;
  // a clock that was ahead for a while must not silence this device for as long
  const pauseSeconds = isAhead(latest.at, now) ? 0 : latest.at + PAUSE_SECONDS - now;
  return Math.max(0, pauseSeconds, changedAt + QUIET_SECONDS - now);
}
