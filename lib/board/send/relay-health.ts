import type { Clock } from '../../flow/clock.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import type { RelayRow } from '../store/sent-rows.ts';
import type { SenderTurn } from './sender-turn.ts';

/** A relay's answer is noted once in this time at most. */
const NOTED_EACH_SECONDS = 300;
const LONGEST_SILENCE_SECONDS = 3600;
/**
 * The longest wait for a relay that is down. Each relay that counts has to be heard before anything is sent: the one that knows of a
 * removal may be slow, and a removed member must not get new edits.
 */
export const LONGEST_WAIT_MS = 120_000;

const REFUSED = 'refused: ';
export const NEVER_RETURNS = 'three-resigns';

/** Whether the relay takes no events of this board, or does not keep them. */
export const isRefusing = ({ reason }: RelayRow): boolean =>
  reason !== null && (reason.startsWith(REFUSED) || reason === NEVER_RETURNS);

export const refusalOf = (reason: string): string => REFUSED + reason.slice(0, 256);

/** The relay's own reason, or an empty text when it gives none. */
export const relayWords = ({ reason }: RelayRow): string =>
  reason?.startsWith(REFUSED) ? reason.slice(REFUSED.length) : '';

const lastAnswer = ({ lastAnsweredAt, changedAt }: RelayRow) => lastAnsweredAt ?? Math.floor(changedAt / 1000);

export type RelayHearing = {
  /** Whether the relay is being heard, and has given all that it holds. */
  isHeard(relay: string): boolean;
  /** For how many milliseconds the relay has not been heard. */
  silentMs(relay: string): number;
};

export function createRelayHearing(feed: Pick<BoardFeed, 'isCaughtUp'>, clock: Pick<Clock, 'steadyMs'>): RelayHearing {
  const silentSince = new Map<string, number>();
  return {
    isHeard(relay) {
      const isHeard = feed.isCaughtUp(relay);
      if (isHeard) silentSince.delete(relay);
      else if (!silentSince.has(relay)) silentSince.set(relay, clock.steadyMs());
      return isHeard;
    },
    silentMs: (relay) => clock.steadyMs() - (silentSince.get(relay) ?? clock.steadyMs()),
  };
}

export type RelayStanding = {
  readonly heard: readonly string[];
  readonly away: readonly string[];
  /** Relays that have to be heard before anything is sent. */
  readonly awaited: readonly string[];
};

/** Notes which relays of the board are there, and which no longer count. */
export async function noteRelayAnswers(turn: SenderTurn, hearing: RelayHearing): Promise<RelayStanding> {
  const relays = await relaysOf(turn);
  const heard = relays.filter(({ relay }) => hearing.isHeard(relay));
  const awaited: string[] = [];
  for (const row of relays) {
    const isHeard = heard.includes(row);
    const isGone =
      heard.length > 0 &&
      (hearing.silentMs(row.relay) >= LONGEST_WAIT_MS || turn.now - lastAnswer(row) > LONGEST_SILENCE_SECONDS);
    const next = isHeard ? whenHeard(row, turn) : row.counting && isGone ? whenGone(row, turn) : row;
    if (next !== row) await turn.rows.put('relays', next);
    if (next.counting && !isHeard) awaited.push(row.relay);
  }
  const away = relays.filter((row) => !heard.includes(row));
  return { heard: heard.map(({ relay }) => relay), away: away.map(({ relay }) => relay), awaited };
}

function whenHeard(row: RelayRow, { now, nowMs }: SenderTurn): RelayRow {
  const isKnown = Math.abs(now - lastAnswer(row)) < NOTED_EACH_SECONDS;
  // members see at once that a relay answers
  if (isKnown && row.counting && row.lastAnsweredAt === undefined) return { ...row, lastAnsweredAt: now };
  if (isRefusing(row)) return isKnown ? row : { ...row, lastAnsweredAt: now };
  if (row.counting) return isKnown ? row : { ...row, lastAnsweredAt: now, reason: null };
  return { ...row, lastAnsweredAt: now, counting: true, reason: null, changedAt: nowMs };
}

const whenGone = (row: RelayRow, { nowMs }: SenderTurn): RelayRow => ({
  ...row,
  counting: false,
  reason: 'unanswered',
  changedAt: nowMs,
});

/** The relays of the record that holds now, in its order. */
export async function relaysOf({ rows, activity }: SenderTurn): Promise<readonly RelayRow[]> {
  const known = new Map((await rows.all('relays')).map((row) => [row.relay, row]));
  return activity.relays.map((relay) => known.get(relay)).filter((row) => row !== undefined);
}
