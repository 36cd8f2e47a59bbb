/*
 * Turns what a checking device answered into an `OutsideCheck`, and that into the sentence a
 * person reads. `outsideCheckResult` picks the kind, also for the made-up answers that
 * `outsideCheckFromPeer` looks up by name, and `outsideCheckText` words it. The kinds 'checking',
 * 'left' and 'not-hosting' come from callers, not from an answer. Callers also pass in the present
 * time, so nothing here reads a clock.
 */
import type { RelayTestStage } from '../../../lib/calls/signals/relay-test.ts';
import { formatDayOfYear, isSameDay } from '../../../lib/ui/dates.ts';

/** The result of another device's check of the relay on this computer. */
export type OutsideCheck = {
  readonly kind:
    | 'checking'
    | 'reachable'
    | 'same-network'
    | 'inbound'
    | 'unreachable'
    | 'declined'
    | 'credentials'
    | 'no-answer'
    | 'left'
    | 'not-hosting';
  /** The device that checks, as sentences name it. */
  readonly who: string;
  /** Milliseconds. */
  readonly at?: number;
  readonly stage?: RelayTestStage | undefined;
};

export type RelayTestAnswer = {
  readonly ok: boolean;
  readonly stage?: RelayTestStage | undefined;
  readonly sameNetwork?: true | undefined;
};

/** `answer` is null when the other device has not answered. */
export function outsideCheckResult(answer: RelayTestAnswer | null, who: string, at: number): OutsideCheck {
  if (!answer) return { kind: 'no-answer', who, at };
  const { ok, stage, sameNetwork } = answer;
  // This goes before the test of `ok`, since an answer can carry both: `{ ok: true, sameNetwork:
  // true }` would otherwise count as reachable from outside.
  if (sameNetwork) return { kind: 'same-network', who, at, stage };
  if (ok) return { kind: 'reachable', who, at };
  // Three stages have a kind of their own. Any other, such as 'allocate', and a missing one become
  // 'unreachable', with the stage kept in the result.
  const isKind = stage === 'inbound' || stage === 'declined' || stage === 'credentials';
  return { kind: isKind ? stage : 'unreachable', who, at, stage };
}

const PREVIEWED: Readonly<Record<string, RelayTestAnswer | null>> = {
  reachable: { ok: true },
  'same-network': { ok: true, sameNetwork: true },
  inbound: { ok: false, stage: 'inbound' },
  allocate: { ok: false, stage: 'allocate' },
  declined: { ok: false, stage: 'declined' },
  credentials: { ok: false, stage: 'credentials' },
  noanswer: null,
};

/** A made-up result, which the desktop process sends so that developers see the page with it. */
export function outsideCheckFromPeer(outcome: string, at: number): OutsideCheck | null {
  // Null and undefined differ here: 'noanswer' maps to null, which is a result, while an unknown
  // name gives undefined and so no result. `Object.hasOwn` keeps inherited names such as
  // 'constructor' from being found.
  const answer = Object.hasOwn(PREVIEWED, outcome) ? PREVIEWED[outcome] : undefined;
  return answer === undefined ? null : outsideCheckResult(answer, 'your other device', at);
}

export function outsideCheckText(check: OutsideCheck | null, canCheck: boolean, now: number): string {
  if (!check) {
    const notYet = 'Not checked from outside yet';
    return canCheck ? notYet : `${notYet}. To check, open a room you made that your phone or a friend is in.`;
  }
  const { kind, who, at } = check;
  // The space in front belongs to the time, so a check without `at` leaves no gap in the sentence.
  const time = at === undefined ? '' : ` ${checkTimeWords(at, now)}`;
  // There is no default case: under strict null checks, a new kind without a sentence then fails
  // to compile.
  switch (kind) {
    case 'checking':
      return `Checking from ${who}…`;
    case 'reachable':
      return `Reachable, checked from ${who}${time}`;
    case 'same-network':
      return `Not proved yet: ${who} is on the same network as this computer. Check from a device on another network, such as your phone with Wi-Fi off.`;
    case 'inbound':
      return `Opened on your router, but people still can’t reach it (checked from ${who}${time})`;
    case 'unreachable':
      return `Can’t be reached from ${who}’s network (checked${time})`;
    case 'declined':
      return `${upperFirst(who)} couldn’t check just now. Try again in a minute, or pick someone else.`;
    case 'credentials':
      return `Your relay didn’t let ${who} in, so nothing was checked. Ask them to open the room again, then check again.`;
    case 'no-answer':
      return `No answer from ${who}. Check that Quendle is open on that device.`;
    case 'left':
      return `${upperFirst(who)} has left the room. Pick someone else.`;
    case 'not-hosting':
      return 'Your relay isn’t shared in this room, so nobody here can check it.';
  }
}

/** Gives words such as "at 13:40", "yesterday at 13:40" or "on 3 March at 13:40". */
export function checkTimeWords(at: number, now: number): string {
  const then = new Date(at);
  const yesterday = new Date(now);
  // Steps back one calendar day, not 24 hours, so it holds when the clocks change. On the first of
  // a month, `setDate(0)` gives the last day of the month before.
  yesterday.setDate(yesterday.getDate() - 1);
  const time = `at ${twoDigits(then.getHours())}:${twoDigits(then.getMinutes())}`;
  if (isSameDay(then, new Date(now))) return time;
  // `at` is in milliseconds and is divided to pass seconds.
  return isSameDay(then, yesterday) ? `yesterday ${time}` : `on ${formatDayOfYear(at / 1000)} ${time}`;
}

const twoDigits = (number: number) => String(number).padStart(2, '0');
const upperFirst = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
