import * as Y from 'yjs';
import type { BoardTurn } from '../ports.ts';
import type { ClockId, FutureRow, InboxRow, MissingClocks, WholeRow } from '../store/received-rows.ts';
import { recountInbox } from './inbox.ts';
import { reofferJudgedUpdates } from './judged.ts';
import { isHeldBack } from './policy.ts';
import { listOf } from './struct-graph.ts';
import { expireWholes } from './wholes.ts';

/** An edit that waits: in one event, or in several that are all there. */
export type WaitingEdit = MissingClocks & {
  readonly epoch: number;
  readonly receivedAt: number;
  readonly eventId: string;
  readonly parts?: WholeRow;
};

/** Everything that waits, the oldest first, and what it waits for. */
export type WaitingEdits = {
  readonly edits: readonly WaitingEdit[];
  /** Something that it builds on is still not there. */
  isStuck(edit: WaitingEdit): boolean;
  /** The edit is in the document now. */
  taken(edit: WaitingEdit): void;
};

/** An event may be dated ahead by as much as clocks differ. */
const SKEW_MS = 300_000;

const NOTHING: WaitingEdits = { edits: [], isStuck: () => false, taken() {} };

export async function listWaiting(turn: BoardTurn, now: number): Promise<WaitingEdits> {
  const { rows, counters, doc } = turn;
  if (counters.repairPending) return NOTHING;
  const hasMissed = counters.missedClients !== undefined && counters.missedClients.length > 0;
  const counts = await Promise.all([rows.count('inbox'), rows.count('future')]);
  if (!hasMissed && counts.every((count) => count === 0)) return NOTHING;
  await expireWholes(turn, now);

  const reached = new Map<number, number>();
  const reachedBy = (client: number) => reached.get(client) ?? Y.getState(doc.store, client);
  const isThere = ({ client, clock }: ClockId) => clock < reachedBy(client);
  const judged = hasMissed ? await rows.all('judged') : [];
  const isPossible = ({ missing = [] }: MissingClocks) => missing.some(isThere);
  await reofferJudgedUpdates(turn, judged.filter(isPossible));

  const [waitingRows, future, wholes, voided] = await Promise.all([
    rows.all('inbox'),
    rows.all('future'),
    rows.all('receiverWholes'),
    rows.all('voided'),
  ]);
  const early = waitingRows.filter(({ event }) => !isDue({ at: event.created_at }, now));
  const inbox = waitingRows.filter((row) => !early.includes(row));
  for (const row of early) if (!row.whole) await putOff(turn, row);
  recountInbox(turn, [...inbox, ...early.filter(({ whole }) => whole)]);
  const edits: WaitingEdit[] = [
    ...inbox.filter(({ whole, device }) => !whole && !isHeldBack(counters, device)),
    ...future.filter((row) => isDue(row, now)),
    ...wholes
      .filter(({ status, device }) => status === 'waiting' && !isHeldBack(counters, device))
      .filter((whole) => !early.some(isPartOf(whole)))
      .map(fromWhole),
  ];
  noteMissed(turn, [...edits, ...judged.filter((row) => !isPossible(row))], isThere);

  const voidedFrom = new Map(voided.map(({ clientId, from }) => [clientId, from]));
  const isVoid = ({ client, clock }: ClockId) => clock >= (voidedFrom.get(client) ?? Number.POSITIVE_INFINITY);
  return {
    edits: edits.toSorted((a, b) => a.receivedAt - b.receivedAt || (a.eventId < b.eventId ? -1 : 1)),
    isStuck: ({ missing = [] }) => missing.some((id) => !isThere(id) && !isVoid(id)),
    taken({ writes = [] }) {
      for (const [client, , end] of writes) reached.set(client, Math.max(end, reachedBy(client)));
    },
  };
}

export const hasDueEvents = async ({ rows }: BoardTurn, now: number): Promise<boolean> =>
  (await rows.all('future')).some((row) => isDue(row, now));

const isDue = ({ at }: Pick<FutureRow, 'at'>, now: number) => at * 1000 <= now + SKEW_MS;

/** The clock was ahead when the event came, and has been put right. */
async function putOff({ rows }: BoardTurn, row: InboxRow): Promise<void> {
  const { boardId, eventId, event, epoch, receivedAt, relays } = row;
  await rows.delete('inbox', eventId);
  await rows.put('future', {
    boardId,
    eventId,
    event,
    epoch,
    at: event.created_at,
    receivedAt,
    ...(relays && { relays }),
  });
}

const isPartOf =
  ({ partIds }: WholeRow) =>
  ({ eventId }: InboxRow) =>
    partIds.includes(eventId);

/** The edits that wait for nothing but each other. None of them could have been sent without the one on which it builds. */
export function waitingForEachOther({ edits, isStuck }: WaitingEdits): readonly WaitingEdit[] {
  const stuck = edits.filter(isStuck);
  const writers = new Map<number, { readonly start: number; readonly end: number; readonly edit: WaitingEdit }[]>();
  for (const edit of stuck) {
    for (const [client, start, end] of edit.writes ?? []) listOf(writers, client).push({ start, end, edit });
  }
  const builders = new Map<WaitingEdit, WaitingEdit[]>();
  const hopeless = new Set<WaitingEdit>();
  const found: WaitingEdit[] = [];
  for (const edit of stuck) {
    for (const id of edit.missing ?? []) {
      const written = writers.get(id.client)?.find(({ start, end }) => start <= id.clock && id.clock < end);
      if (written) listOf(builders, written.edit).push(edit);
      else if (isStuck({ ...edit, missing: [id] })) found.push(edit);
    }
  }
  for (let edit = found.pop(); edit; edit = found.pop()) {
    if (hopeless.has(edit)) continue;
    hopeless.add(edit);
    found.push(...(builders.get(edit) ?? []));
  }
  return stuck.filter((edit) => !hopeless.has(edit));
}

/** An arriving edit tells by this whether it could free others. */
function noteMissed(turn: BoardTurn, edits: readonly MissingClocks[], isThere: (id: ClockId) => boolean): void {
  const missing = edits.flatMap((edit) => edit.missing ?? []).filter((id) => !isThere(id));
  const missedClients = [...new Set(missing.map(({ client }) => client))].sort((a, b) => a - b);
  if (missedClients.join() !== (turn.counters.missedClients ?? []).join()) turn.save({ missedClients });
}

const fromWhole = (whole: WholeRow): WaitingEdit => {
  const { epoch, firstReceivedAt, partIds, missing, writes } = whole;
  return {
    epoch,
    receivedAt: firstReceivedAt,
    eventId: partIds[0] ?? '',
    parts: whole,
    ...(missing && { missing }),
    ...(writes && { writes }),
  };
};
