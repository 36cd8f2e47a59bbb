import { isRecord, isWholeNumber } from '../../check.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import type { BoardTurn } from '../ports.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { type EpochStanding, isRekeyNews, rekeyEpoch } from './winner.ts';

/**
 * The events of a board's keeper that this device has seen and not followed yet. As long as there are any, an edit of this device may reach
 * a removed member.
 */
export type Journal = Observations & {
  /** A number that changes with each change of the journal. */
  readonly revision: number;
  readonly standing: EpochStanding;
};

export type Observations = {
  /** The rekey with the lowest id of each epoch, as no other can win. The earliest epoch comes first. */
  readonly rekeys: readonly NostrEvent[];
  /** The records of the present epoch, the oldest first. */
  readonly records: readonly HeldRecord[];
};

export type JournalOwner = { readonly boardId: string; readonly person: string; readonly device: string };

export const JOURNAL_STORES = ['boards', 'device', 'epochs', 'records'] as const satisfies readonly StoreName[];

// relays give the other rekeys again once these were followed
const MOST_REKEYS = 32;
const MOST_RECORDS = 256;

const NOTHING: Observations = { rekeys: [], records: [] };

/** Reads the journal. Null for a board that only this device has. */
export const readJournal = (turn: BoardTurn, owner: JournalOwner): Promise<Journal | null> =>
  readTogether(turn, owner, NOTHING);

/** Adds events to the journal. To be called with authentic events only: they are not checked again. */
export async function noteObservations(turn: BoardTurn, owner: JournalOwner, seen: Observations): Promise<void> {
  const known = await readTogether(turn, owner, NOTHING);
  const next = await readTogether(turn, owner, seen);
  if (!known || !next || idsOf(known) === idsOf(next)) return;
  const { revision, rekeys, records } = next;
  await turn.rows.device.put({ id: rowId(owner), revision: revision + 1, rekeys, records });
}

/** Forgets a rekey of this device that no relay shows any more, when another one is followed in its place. */
export async function forgetRekey(turn: BoardTurn, owner: JournalOwner, rekeyId: string): Promise<void> {
  const known = await readJournal(turn, owner);
  if (!known?.rekeys.some(({ id }) => id === rekeyId)) return;
  const rekeys = known.rekeys.filter(({ id }) => id !== rekeyId);
  await turn.rows.device.put({ id: rowId(owner), revision: known.revision + 1, rekeys, records: known.records });
}

/** The stored and the new events together, without those that this device has followed meanwhile. */
async function readTogether({ rows }: BoardTurn, owner: JournalOwner, seen: Observations): Promise<Journal | null> {
  const anchor = (await rows.get('boards'))?.receiverAnchor;
  if (!anchor) return null;
  const { authority, firstHeldEpoch, currentEpoch } = anchor;
  const row = await rows.device.get(rowId(owner));
  const epochs = await rows.all('epochs');
  const winners = new Map(epochs.flatMap(({ epoch, winnerId }) => (winnerId ? [[epoch, winnerId] as const] : [])));
  const standing = { firstHeldEpoch, currentEpoch, winners };

  const lowest = new Map<number, NostrEvent>();
  for (const event of [...readRekeys(row?.rekeys), ...seen.rekeys]) {
    if (event.pubkey !== authority || !isRekeyNews(event, standing)) continue;
    const epoch = rekeyEpoch(event);
    const other = lowest.get(epoch);
    if (!other || event.id < other.id) lowest.set(epoch, event);
  }
  const inOrder = [...lowest].sort(([a], [b]) => a - b).map(([, event]) => event);

  const records = new Map([...readRecords(row?.records), ...seen.records].map((each) => [each.event.id, each]));
  const installed = records.size > 0 ? await rows.get('records', currentEpoch) : undefined;
  for (const { event } of installed?.held ?? []) records.delete(event.id);
  const waiting = [...records.values()].filter(({ epoch }) => epoch === currentEpoch).sort(byDate);
  return {
    revision: isWholeNumber(row?.revision) ? row.revision : 0,
    standing,
    rekeys: inOrder.slice(0, MOST_REKEYS),
    records: waiting.slice(0, MOST_RECORDS),
  };
}

const rowId = ({ boardId, person, device }: JournalOwner) => `sender:observations:${boardId}:${person}:${device}`;

const byDate = ({ event: a }: HeldRecord, { event: b }: HeldRecord) =>
  a.created_at - b.created_at || (a.id < b.id ? -1 : 1);

const idsOf = ({ rekeys, records }: Observations) =>
  [...rekeys, ...records.map(({ event }) => event)].map(({ id }) => id).join();

const readRekeys = (value: unknown): readonly NostrEvent[] =>
  Array.isArray(value) ? value.flatMap((each) => readEvent(each) ?? []) : [];

const readRecords = (value: unknown): readonly HeldRecord[] =>
  Array.isArray(value) ? value.flatMap((each) => readHeldRecord(each) ?? []) : [];

function readHeldRecord(value: unknown): HeldRecord | null {
  if (!isRecord(value) || !isWholeNumber(value.epoch)) return null;
  const event = readEvent(value.event);
  return event && { epoch: value.epoch, event };
}
