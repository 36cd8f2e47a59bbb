import type { MoveStatus } from '../../../lib/board/keeper/move-journal.ts';
import type { FoundBoard } from '../../../lib/board/places/find-board.ts';
import type { MoveResult } from '../../../lib/board/places/move.ts';
import type { BoardEndpoints, RelayEndpoint } from '../../../lib/board/places/reach.ts';
import type { EndpointChange } from '../../../lib/board/record/history.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { formatClock, isSameDay } from '../../../lib/ui/dates.ts';
import { syncStatusText } from '../words/sync-status.ts';
import { atStart, boardName, hostList, hostOf } from './naming.ts';
import { type Question, shortDate } from './people-words.ts';

export type PlaceKind = 'relay' | 'server';

const OFFLINE = 'Changing relays needs a connection.';
const IN_FLIGHT = 'A change of relays is still going. Wait for it to finish.';
const HELD = 'Relays can’t be changed while a change of key or a check of this board is still going.';
const TRIES_HOURLY = 'Plosket tries again every hour, and no other change can be made until one takes it.';
const CHANGING = 'Changing relays. Waiting for a relay to take the change.';

export function relayStateLabel({ state, lastAnsweredAt, refusal }: RelayEndpoint, nowMs: number): string {
  switch (state) {
    case 'answering':
      return 'Answering';
    case 'checking':
      return 'Checking…';
    case 'refused':
      return refusal?.replace(/^refused: /, '').startsWith('auth-required')
        ? 'Refused: this relay wants a sign-in'
        : 'Refusing this board’s changes';
    case 'not-answering': {
      if (lastAnsweredAt === undefined) return 'Not answering';
      const isToday = isSameDay(new Date(lastAnsweredAt * 1000), new Date(nowMs));
      return `Not answering since ${isToday ? formatClock(lastAnsweredAt) : shortDate(lastAnsweredAt)}`;
    }
  }
}

export const graceNote = (until: Seconds): string =>
  `In use until ${shortDate(until)} for devices that haven’t caught up.`;

export const historyLine = ({ op, url, at }: EndpointChange): string =>
  `${op === 'added' ? 'Added' : 'Removed'} ${hostOf(url)} · ${shortDate(at)}`;

/** How many of the board's relays answer, without those that it has left. */
export function answeringCount(relays: readonly RelayEndpoint[]): string {
  const current = relays.filter(({ graceUntil }) => graceUntil === undefined);
  return `${current.filter(({ state }) => state === 'answering').length} of ${current.length} answering`;
}

/** How the latest change of the board's places stands. */
export function relayChangeLines(change: MoveStatus, relays: BoardEndpoints['relays']): readonly string[] {
  const refused = change.refused.map((relay) => `${hostOf(relay)} refused the change.`);
  if (change.status === 'publishing') {
    return change.isRefused
      ? [`Every relay refused this change, so it hasn’t happened. ${TRIES_HOURLY}`]
      : [CHANGING, ...refused];
  }
  const left = relays.flatMap(({ url, graceUntil }) => (graceUntil ? [{ url, graceUntil }] : []));
  const [first] = left;
  if (!first) return ['Relays changed.', ...refused];
  const stay = `${hostList(left.map(({ url }) => url))} ${left.length === 1 ? 'stays' : 'stay'} in use until`;
  return [`Relays changed. ${stay} ${shortDate(first.graceUntil)} for devices that haven’t caught up.`, ...refused];
}

type Refusal = Extract<MoveResult, { readonly status: 'refused' }>;

const REFUSALS: Readonly<Record<Exclude<Refusal['reason'], 'invalid-address' | 'grace-full'>, string>> = {
  duplicate: 'That address is already in the list.',
  'not-present': 'That address isn’t in the list.',
  'no-change': 'Nothing has changed.',
  'last-relay': 'A board needs at least one relay. Add another before removing this one.',
  'too-many-relays': 'A board can use at most 8 relays.',
  'too-many-servers': 'A board can use at most 8 file servers.',
  'daily-limit': 'Relays have been changed too often today. Try again tomorrow.',
  admission: 'This relay only takes small messages, so it can’t carry this board.',
  offline: OFFLINE,
  'change-in-flight': IN_FLIGHT,
  'board-held': HELD,
  'bridge-full': 'The four relay changes allowed while this change is held have been used, so no more can be made.',
  clock: 'This device’s clock looks wrong. Set the date and time to automatic, then try again.',
};

const NO_RELAY = 'That isn’t a relay address. It starts with wss://.';
export const NO_SERVER = 'That isn’t a file server address. It starts with https://.';
export const NOT_CHANGED = 'The change couldn’t be made. Try again.';

export function relayChangeRefusalText({ reason, graceUntil }: Refusal, kind: PlaceKind): string {
  if (reason === 'invalid-address') return kind === 'relay' ? NO_RELAY : NO_SERVER;
  if (reason !== 'grace-full') return REFUSALS[reason];
  const when = graceUntil ? `after ${shortDate(graceUntil)}` : 'later';
  return `Too many removed relays are still in use for devices catching up. Try again ${when}.`;
}

export type RelayEditing = {
  readonly isOff: boolean;
  /** Why, or what else is to be known. */
  readonly notes: readonly string[];
};

/** Which of the board's places the person can change now. */
export function relayEditingState(
  { isKeeper, reason, unreachableSince, change }: BoardEndpoints,
  board: string,
  isOnline: boolean,
): RelayEditing {
  const unreachable = unreachableSince === null ? [] : [syncStatusText('unreachable', board)];
  if (!isKeeper) {
    return { isOff: true, notes: [...unreachable, `Ask whoever looks after ${boardName(board)} to change relays.`] };
  }
  // the lines of the change say that much
  const isTold = reason === 'change-in-flight' && change?.status === 'publishing';
  const why = reason === 'board-held' ? HELD : reason && !isTold ? IN_FLIGHT : !reason && !isOnline ? OFFLINE : null;
  return { isOff: reason !== undefined || !isOnline, notes: [...unreachable, ...(why ? [why] : [])] };
}

/** How long members who were away still look on relays that the board has left. */
const GRACE_SECONDS = 7 * 24 * 60 * 60;

export type LeftPlace = {
  readonly address: string;
  readonly kind: PlaceKind;
  /** The board's name. */
  readonly board: string;
  readonly cards: readonly Pick<CardSnapshot, 'attachments'>[];
};

export function removePlaceQuestion({ address, kind, board, cards }: LeftPlace, now: Seconds): Question {
  const host = hostOf(address);
  const earlier = `Earlier changes stay only on the relays that had them, so a device that opens ${boardName(board)} later may need you online to load all of it.`;
  const files = cards.flatMap(({ attachments }) => attachments);
  const onlyThere = files.filter(({ servers }) => servers.every((server) => server === address)).length;
  return {
    title: `Remove ${host}?`,
    paragraphs: [
      `Devices that haven’t caught up keep using it until ${shortDate(now + GRACE_SECONDS)}.`,
      ...(kind === 'relay' ? [earlier] : []),
      ...(kind === 'server' && onlyThere > 0 ? [filesLeftText(onlyThere)] : []),
    ],
    keep: `Keep ${host}`,
    confirm: `Remove ${host}`,
    offline: OFFLINE,
  };
}

/** New members learn of the servers in use since the latest change of key, and ask no others. */
const filesLeftText = (count: number): string =>
  count === 1
    ? 'One file may be only there. Once the board has a new key, people who join can’t open it. Download it and add it to its card again to keep it for them.'
    : `${count} files may be only there. Once the board has a new key, people who join can’t open them. Download them and add them to their cards again to keep them for these people.`;

export const movesUsedText = (count: number): string =>
  `Every relay change while the change of key is held uses one of four allowed.${count > 0 ? ` ${count} used so far.` : ''}`;

export const findOnRelayLabel = (board: string): string => `Look for ${boardName(board)} on another relay`;

export const NO_ANSWER = 'That relay didn’t answer.';

/** The result of looking for the board on a relay that the person has named. */
export function findOnRelayText(found: FoundBoard, name: string): string {
  const board = atStart(boardName(name));
  switch (found.status) {
    case 'invalid-address':
      return NO_RELAY;
    case 'admission':
      return REFUSALS.admission;
    case 'unreachable':
      return NO_ANSWER;
    case 'searched':
      return found.change.status === 'installed'
        ? `Found. ${board} now uses that relay.`
        : `${board} wasn’t found there.`;
  }
}
