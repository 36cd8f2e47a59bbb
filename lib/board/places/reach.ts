import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { readHeldRecords } from '../epochs/held-records.ts';
import type { KeeperIntent } from '../keeper/intent.ts';
import { type BoardMove, isOnItsWay, type MoveStatus, moveStatus, readMove } from '../keeper/move-journal.ts';
import { refusingRelays } from '../keeper/parcels.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { type EndpointChange, endpointChangeHistory } from '../record/history.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import { isRefusing } from '../send/relay-health.ts';
import { isPersonsBoard, isShared } from '../session/installation.ts';
import type { StoreName } from '../store/schema.ts';
import type { RelayRow } from '../store/sent-rows.ts';

/** Where a board lies, as the people on it see it. Dates are whole seconds. */
export type BoardEndpoints = {
  readonly epoch: number;
  readonly isKeeper: boolean;
  /** Why this person can't change anything about it now. */
  readonly reason?: 'not-keeper' | 'change-in-flight' | 'board-held';
  readonly relays: readonly RelayEndpoint[];
  readonly servers: readonly Endpoint[];
  readonly change?: MoveStatus;
  /** The latest last. */
  readonly history: readonly EndpointChange[];
  readonly unreachableSince: number | null;
};

export type Endpoint = {
  readonly url: string;
  /** The board has left it, and still reads there until then. */
  readonly graceUntil?: number;
};

export type RelayEndpoint = Endpoint & {
  readonly state: 'refused' | 'answering' | 'checking' | 'not-answering';
  readonly lastAnsweredAt?: number;
  readonly refusal?: string;
  /** Nothing waits for one that doesn't. */
  readonly counting: boolean;
  /** Whether the relay does not take the board's new key. */
  readonly refusesKey: boolean;
};

export type BoardReach = {
  readonly epoch: number;
  readonly relays: readonly string[];
  /** Since when no relay has answered, in seconds. Null as long as one has answered within a day. */
  readonly unreachableSince: number | null;
};

type ReachNeeds = { readonly session: BoardSession; readonly person: string; readonly clock: Clock };

const REACH_STORES = [
  'boards',
  'device',
  'epochs',
  'keeperRekeys',
  'records',
  'relays',
] as const satisfies readonly StoreName[];

const HOUR_SECONDS = 3_600;
const DAY_SECONDS = 24 * HOUR_SECONDS;

export const inspectBoardReach = (needs: ReachNeeds): Promise<BoardReach> =>
  needs.session.turn(REACH_STORES, async (turn) => {
    const { epoch, body } = await readPlaces(turn, needs);
    const now = nowSeconds(needs.clock);
    const relays = endpointsAt(body, 'relays', now);
    return { epoch, relays, unreachableSince: unreachableSince(relays, await turn.rows.all('relays'), now) };
  });

export const inspectBoardEndpoints = (needs: ReachNeeds): Promise<BoardEndpoints> =>
  needs.session.turn(REACH_STORES, async (turn) => {
    const { rows, counters } = turn;
    const { clock, session } = needs;
    const { epoch, body, isKeeper } = await readPlaces(turn, needs);
    const records = await readRecords(turn);
    const now = nowSeconds(clock);
    const standing = await rows.all('relays');
    const move = isKeeper ? await readMove(rows, session.boardId) : null;
    const intents = isKeeper ? ((await rows.all('keeperRekeys')) as readonly KeeperIntent[]) : [];
    const open = intents.filter(({ phase, finishedAt }) => phase !== 'lost' && finishedAt === undefined);

    const relays = endpointsAt(body, 'relays', now);
    const refusing = new Set(open.flatMap((intent) => refusingRelays(intent, relays)));
    const entryOf = (url: string, which: 'relays' | 'servers'): Endpoint => ({
      url,
      ...(!body[which].includes(url) && body.grace && { graceUntil: body.grace.until }),
    });
    const isHeld = counters.repairPending || counters.epochEntry;
    const reason = isKeeper ? whyFixed(move, epoch, Boolean(isHeld)) : 'not-keeper';
    return {
      epoch,
      isKeeper,
      ...(reason && { reason }),
      relays: relays.map((url) => ({
        ...entryOf(url, 'relays'),
        ...standingOf(
          standing.find(({ relay }) => relay === url),
          now,
        ),
        refusesKey: refusing.has(url),
      })),
      servers: endpointsAt(body, 'servers', now).map((url) => entryOf(url, 'servers')),
      ...(move?.epoch === epoch && { change: moveStatus(move, clock) }),
      history: endpointChangeHistory(records),
      unreachableSince: unreachableSince(relays, standing, now),
    };
  });

const whyFixed = (move: BoardMove | null, epoch: number, isHeld: boolean): BoardEndpoints['reason'] => {
  if (move && isOnItsWay(move, epoch)) return 'change-in-flight';
  return isHeld ? 'board-held' : undefined;
};

async function readPlaces({ rows, counters }: BoardTurn, { session, person }: ReachNeeds) {
  const { currentEpoch: epoch } = counters;
  const board = await rows.get('boards');
  const isOwn = board && isShared(board) && isPersonsBoard(board, person, session.device);
  if (!isOwn) throw new Error('Board endpoints: not this person’s board');
  const known = await rows.get('records', epoch);
  const held = await rows.get('epochs', epoch);
  const current = known && held && readCurrentRecord(known, held);
  if (!current) throw new Error('Current board record is unavailable');
  const body: BoardRecordBody = current.body;
  return { epoch, body, isKeeper: !board.joinPhase };
}

/** Reads the records of all epochs. */
export const readRecords = ({ rows }: BoardTurn) => readHeldRecords(rows);

function standingOf(row: RelayRow | undefined, now: number) {
  if (!row) return { state: 'checking', counting: false } as const;
  const { counting, reason, changedAt, lastAnsweredAt } = row;
  const isRecent = (at: number) => now - at < HOUR_SECONDS;
  const state = isRefusing(row)
    ? 'refused'
    : lastAnsweredAt !== undefined && isRecent(lastAnsweredAt)
      ? 'answering'
      : lastAnsweredAt === undefined && isRecent(changedAt / 1000)
        ? 'checking'
        : 'not-answering';
  return {
    state,
    counting,
    ...(lastAnsweredAt !== undefined && { lastAnsweredAt }),
    ...(reason && isRefusing(row) && { refusal: reason }),
  } as const;
}

function unreachableSince(relays: readonly string[], standing: readonly RelayRow[], now: number): number | null {
  const answers = standing
    .filter(({ relay }) => relays.includes(relay))
    .map(({ lastAnsweredAt, changedAt }) => lastAnsweredAt ?? Math.floor(changedAt / 1000));
  const latest = Math.max(0, ...answers);
  return relays.length > 0 && now - latest >= DAY_SECONDS ? latest : null;
}
