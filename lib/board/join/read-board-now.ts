import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { messageOf } from '../../message-of.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { assertCompleteStoredQuery, isRekeyCandidate, KINDS } from '../../session/kit.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { JoinRefusal } from '../link/refusal.ts';
import type { BoardRelays } from '../ports.ts';
import { endpointsAt } from '../record/installed-record.ts';
import { readBoardRecords } from '../record/read-records.ts';
import type { KnownBoard } from '../relays/board-relays.ts';
import { createKnownKeys } from '../relays/known-board.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import { anchorOf, type BoardRecords, type JudgedRecords, judgeRecords } from './install-board.ts';

/** What this device knows of a board that it does not have yet: the key of one epoch. */
export type KnownEpoch = Omit<BoardRecords, 'records'>;

export type LookNeeds = {
  readonly clock: Clock;
  /** Opens relays. The caller closes them. */
  openRelays(addresses: readonly string[], board?: KnownBoard): BoardRelays;
};

/** What the board's keeper says of it, as far as relays tell. */
export type BoardNow = {
  readonly records: readonly HeldRecord[];
  /** Null when too little of it is there. */
  readonly judged: JudgedRecords | null;
  /** Changes of key, of those that can concern the epoch. */
  readonly rekeys: readonly NostrEvent[];
  /** Relays that have just given all that they hold. */
  readonly answering: readonly string[];
  readonly known: KnownBoard;
};

/** Two computers of the keeper may have different clocks. */
const LOOK_BACK_SECONDS = 7 * 24 * 60 * 60;
/** The number of members' events that is enough to find out who signs for the board. */
const ENOUGH_EVENTS = 200;

/**
 * Asks the relays of the link, and then those on which the board lies by now. A relay that is away keeps none of the others from being
 * asked.
 */
export async function readBoardNow(
  attempt: Attempt,
  board: KnownEpoch,
  addresses: readonly string[],
  needs: LookNeeds,
): Promise<BoardNow> {
  const { clock } = needs;
  const known = createKnownKeys(board.boardId);
  known.learn(board.keys);
  const asked = new Set<string>();
  const answering = new Set<string>();
  const records = new Map<string, HeldRecord>();
  const rekeys = new Map<string, NostrEvent>();
  let judged: JudgedRecords | null = null;
  let isAhead = false;

  for (let next = addresses; next.length > 0; ) {
    for (const relay of next) asked.add(relay);
    // beside a relay that has just answered, those that are out of reach are not waited for
    const addressed = [...next, ...[...answering].slice(0, 1)];
    const found = await ask(attempt, board, addressed, { ...needs, known }).catch((error) => {
      attempt.signal.throwIfAborted();
      // what was found before holds as well without them
      if (!judged) throw error;
      return null;
    });
    for (const relay of found?.answering ?? []) answering.add(relay);
    for (const record of found?.records ?? []) records.set(record.event.id, record);
    for (const event of found?.rekeys ?? []) rekeys.set(event.id, event);
    isAhead ||= found?.isAhead ?? false;
    judged = judgeRecords({ ...board, records: [...records.values()] }, nowSeconds(clock));
    const places = judged ? endpointsAt(judged.body, 'relays', nowSeconds(clock)) : [];
    next = places.filter((relay) => !asked.has(relay));
  }
  if (!judged && isAhead) throw new JoinRefusal('unreachable', 'a board record is dated ahead of this clock');
  return {
    records: [...records.values()],
    judged,
    rekeys: [...rekeys.values()],
    answering: [...answering],
    known,
  };
}

async function ask(
  attempt: Attempt,
  board: KnownEpoch,
  addresses: readonly string[],
  { clock, openRelays, known }: LookNeeds & { readonly known: KnownBoard },
) {
  const relays = openRelays(addresses, known);
  const { signal } = attempt;
  const read = { anchor: anchorOf(board), query: relays.storedSoon, now: nowSeconds(clock), signal };
  try {
    const [found, changes] = await attempt.step(
      Promise.all([
        readBoardRecords(read).catch(async (error) => {
          signal.throwIfAborted();
          // strangers may have filled the very second of the record: only who knows the members' keys gets past that
          await relays.storedSoon([membersFilter(board)], () => {}, signal);
          if ([...known.signers()].length === 0) throw refusalOf(error);
          return readBoardRecords(read);
        }),
        readRekeys(board, relays, signal),
      ]),
    );
    const { records, future, sources } = found;
    const answering = (sources[0]?.result.eosed ?? []).filter((relay) => changes.answering.includes(relay));
    return {
      records: records.map(({ epoch, event }) => ({ epoch, event })),
      isAhead: future.length > 0,
      rekeys: changes.events,
      answering,
    };
  } finally {
    relays.close();
  }
}

async function readRekeys({ roomId, authority, checkpoint }: KnownEpoch, relays: BoardRelays, signal: AbortSignal) {
  const events: NostrEvent[] = [];
  const since = (checkpoint?.rekeyCreatedAt ?? 0) - LOOK_BACK_SECONDS;
  const filter = { kinds: [KINDS.ROOM_REKEY], authors: [authority], '#d': [roomId], ...(since > 0 && { since }) };
  const take = (event: NostrEvent) => void (isRekeyCandidate(event, { roomId, authority }) && events.push(event));
  const outcome = await relays.storedSoon([filter], take, signal);
  try {
    assertCompleteStoredQuery(outcome);
  } catch (error) {
    throw refusalOf(error);
  }
  return { events, answering: outcome.eosed };
}

const membersFilter = ({ boardId, keys }: KnownEpoch) => ({
  kinds: [BOARD_UPDATE_KIND, BOARD_SNAPSHOT_KIND],
  '#d': [boardScope(keys, boardId, 'update').id, boardScope(keys, boardId, 'pointer').id],
  limit: ENOUGH_EVENTS,
});

function refusalOf(error: unknown): JoinRefusal {
  const text = messageOf(error);
  const isNewer = text.startsWith('Authenticated board record is unsupported');
  return new JoinRefusal(isNewer ? 'unsupported' : 'unreachable', text);
}
