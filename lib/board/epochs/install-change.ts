import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardTurn } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { readCarriedOwners } from '../record/carried.ts';
import { classifyRecordChange, hasRecordChainGap } from '../record/history.ts';
import { endpointsAt } from '../record/installed-record.ts';
import { resolveRecords, type VerifiedRecord, type VerifiedRecords, verifyRecord } from '../record/verify-record.ts';
import { isCurrent, isPersonsBoard, isShared } from '../session/installation.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { readHeldRecords } from './held-records.ts';
import { type JournalOwner, readJournal } from './journal.ts';

export type InstalledChange =
  | { readonly status: 'none' }
  /** There is a newer record, which this device can't follow, at least for now. `field` is what it changes. */
  | {
      readonly status: 'held';
      readonly reason: 'record-unsupported' | 'future-record' | 'closing-changed' | 'predecessor-missing';
      readonly field?: string;
    }
  | {
      readonly status: 'installed';
      readonly epoch: number;
      readonly recordId: string;
      /** Where the board lies now. Those that it is leaving are among them for a while. */
      readonly relays: readonly string[];
      /** Relays that the board has left for good. They may hold edits that no other relay has. */
      readonly dropped: readonly string[];
    };

export type JudgedChange =
  | Exclude<InstalledChange, { readonly status: 'installed' }>
  | {
      readonly status: 'follows';
      readonly before: VerifiedRecord;
      readonly after: VerifiedRecord;
      readonly records: VerifiedRecords;
    };

export const CHANGE_STORES = [
  'boards',
  'counters',
  'device',
  'epochs',
  'records',
  'relays',
] as const satisfies readonly StoreName[];

/**
 * Follows the newest record of the present epoch: the board has moved then, or a member has joined. The caller has the board's relays
 * listened to anew afterwards.
 */
export async function installRecordChange(turn: BoardTurn, owner: JournalOwner, now: number): Promise<InstalledChange> {
  const { rows, counters, save } = turn;
  const { boardId, currentEpoch: epoch } = counters;
  const board = await rows.get('boards');
  const isOwn = board && isShared(board) && isPersonsBoard(board, owner.person, owner.device);
  if (!isOwn || !board.receiverAnchor) throw new Error('Board record change: not this person’s installed board');
  if (counters.repairPending) throw new Error('Board record change: a repair is pending');
  if (!isCurrent(board, counters)) throw new Error('Current board record is unavailable');

  const news = (await readJournal(turn, owner))?.records ?? [];
  const judged = await judgeRecordChange(turn, news, { person: owner.person, now });
  if (judged.status !== 'follows') return judged;
  const { before, after, records } = judged;

  const generation = counters.receiverGeneration + 1;
  for (const held of await rows.all('epochs')) await rows.put('epochs', { ...held, generation });
  await writeRecords(rows, boardId, records, generation);
  const relays = endpointsAt(after.body, 'relays', now);
  for (const relay of relays) {
    const known = await rows.get('relays', relay);
    const standing = known ?? { boardId, relay, counting: true, reason: null, changedAt: now * 1000 };
    const receiverEpochs = [...new Set([...(known?.receiverEpochs ?? []), epoch])].sort((a, b) => a - b);
    await rows.put('relays', { ...standing, receiverEpochs });
  }
  const { receiverAnchor, stash, ...rest } = board;
  const hasMoved = String(before.body.relays) !== String(after.body.relays);
  await rows.put('boards', {
    ...rest,
    receiverAnchor: { ...receiverAnchor, generation },
    // a person who comes back with nothing but their signer looks where the saved list says
    ...(stash && { stash: hasMoved ? { epoch: stash.epoch, secret: stash.secret, phase: 'pending' } : stash }),
  });
  save({ receiverGeneration: generation });
  const dropped = endpointsAt(before.body, 'relays', now).filter((relay) => !relays.includes(relay));
  return { status: 'installed', epoch, recordId: after.event.id, relays, dropped };
}

/** Whether a board can go on with what came since its present record. Writes nothing. */
export async function judgeRecordChange(
  { rows, counters }: BoardTurn,
  news: readonly HeldRecord[],
  { person, now }: { readonly person: string; readonly now: number },
): Promise<JudgedChange> {
  if (news.length === 0) return { status: 'none' };
  const { boardId, currentEpoch: epoch, receiverGeneration } = counters;
  const receiverAnchor = (await rows.get('boards'))?.receiverAnchor;
  const epochs = await rows.all('epochs');
  const known = await rows.get('records', epoch);
  if (!receiverAnchor || known?.generation !== receiverGeneration) {
    throw new Error('Current board record is unavailable');
  }
  const anchor: BoardAnchor = { ...receiverAnchor, epochs };
  const held = await readHeldRecords(rows);

  const due = news.filter(({ event }) => !isAhead(event.created_at, now));
  const terms = { anchor, now, carried: await readCarriedOwners(rows, boardId, [epoch]) };
  const judged = due.map((record) => verifyRecord(record, terms));
  const fresh = judged.flatMap((each) => (each.ok ? [each.value] : []));
  const records = resolveRecords([...held, ...fresh], anchor);
  const own = records.epochs.find((each) => each.epoch === epoch);
  const before = held.find(({ event }) => event.id === known.currentId);
  const after = records.records.find(({ event }) => event.id === own?.currentId);
  if (!before || !after) throw new Error('Current board record has no signed evidence');

  const rowsOfRecords = new Map((await rows.all('records')).map((row) => [row.epoch, row]));
  const isSame = records.epochs.every(({ epoch: each, closingId, currentId }) => {
    const row = rowsOfRecords.get(each);
    return row?.closingId === closingId && (each === epoch || row?.currentId === currentId);
  });
  if (!isSame) return { status: 'held', reason: 'closing-changed' };
  if (after === before || after.event.id === before.event.id) {
    if (fresh.length < due.length) return { status: 'held', reason: 'record-unsupported', field: 'its form' };
    return due.length < news.length ? { status: 'held', reason: 'future-record' } : { status: 'none' };
  }
  const change = classifyRecordChange(before.body, after.body);
  const isOut = after.body.mode === 'approve' && !after.body.members.some(({ p }) => p === person);
  const field = change.kind === 'unsupported' ? change.field : isOut ? 'members' : null;
  if (field) return { status: 'held', reason: 'record-unsupported', field };
  if (hasRecordChainGap(records.records, anchor.firstHeldEpoch))
    return { status: 'held', reason: 'predecessor-missing' };
  return { status: 'follows', before, after, records };
}

/** Writes down what records say together that were judged before. */
export async function writeRecords(
  rows: BoardRows,
  boardId: string,
  { records, epochs }: VerifiedRecords,
  generation: number,
): Promise<void> {
  for (const each of epochs) {
    const sent = records.filter(({ body }) => body.e === each.epoch);
    const held = sent.map((record) => ({ epoch: each.epoch, event: record.sent }));
    await rows.put('records', { boardId, ...each, held, generation });
  }
}
