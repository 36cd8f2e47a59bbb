import { deriveEpoch } from '../../session/kit.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { markInvitationJoined } from '../link/joined.ts';
import type { BoardTurn } from '../ports.ts';
import { resetReceiverJudgements } from '../receive/judged.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { type CarriedOwners, readCarriedOwners } from '../record/carried.ts';
import { attributeCarriedOwners } from '../record/registry.ts';
import { resolveRecords, type VerifiedRecord, type VerifiedRecords, verifyRecord } from '../record/verify-record.ts';
import type { EpochTransitionRow, HeldRecord } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { HELD_STORES, type HeldBoard } from './held-board.ts';
import { readHeldRecords } from './held-records.ts';
import { EPOCH_STORES, installEpoch } from './install-epoch.ts';
import { readJournal } from './journal.ts';
import { rekeyEpoch } from './winner.ts';

export type FreezeResult =
  | { readonly status: 'frozen'; readonly epoch: number }
  /** No device has seen the epoch's first record yet. */
  | { readonly status: 'waiting-record' }
  | { readonly status: 'refused'; readonly reason: string };

/** A rekey that this device has followed and whose key it has. */
export type OpenedTransition = EpochTransitionRow & { readonly secret: Uint8Array };

export const FREEZE_STORES = [
  ...new Set<StoreName>([...HELD_STORES, ...EPOCH_STORES, 'judged', 'keeperRekeys', 'registry', 'voided']),
] as const satisfies readonly StoreName[];

/** A key that has won over another one that this device had, or wanted. */
export type Beaten = {
  readonly held: HeldBoard;
  /** The records, the epoch and the id of the rekey that won. */
  readonly records: VerifiedRecords;
  readonly epoch: number;
  readonly winnerId: string;
  readonly nowSeconds: number;
};

/**
 * Remembers a beaten change on the keeper's devices: it is made after the one that won. To be called in the same turn as the change of
 * epoch.
 */
export type GiveUpBeaten = (turn: BoardTurn, beaten: Beaten) => Promise<void>;

const MOST_RECORDS = 50;

export const isOpened = (row: EpochTransitionRow | undefined): row is OpenedTransition =>
  row?.phase === 'followed' && row.outcome === 'opened' && row.secret?.length === 32;

/**
 * Ends an epoch where its keeper has cut it, and goes on in the next one. Edits of those who stay are still taken in the old one. Whether the
 * document is what the new one begins with shows after that.
 */
export async function freezeBoardEpoch(
  turn: BoardTurn,
  held: HeldBoard,
  row: OpenedTransition,
  found: readonly HeldRecord[],
  { nowMs, giveUpBeaten }: { readonly nowMs: number; readonly giveUpBeaten: GiveUpBeaten },
): Promise<FreezeResult> {
  const { rows } = turn;
  const { anchor, epochs, owner } = held;
  const { epoch, secret, winner, rekeyCreatedAt, replaced } = row;
  const now = Math.floor(nowMs / 1000);
  const journal = await readJournal(turn, owner);
  const isBeaten = journal?.rekeys.some((event) => rekeyEpoch(event) === epoch && event.id < winner.id);
  if (isBeaten) return { status: 'refused', reason: 'lower-candidate' };
  if (isAhead(rekeyCreatedAt, now)) return { status: 'refused', reason: 'future-rekey' };

  const keys = deriveEpoch({ epoch, secret });
  const next = { keys, winnerId: winner.id, rekeyCreatedAt };
  const before = epochs.filter((each) => each.epoch < epoch);
  const owners = await readOwners(rows, owner, rekeyCreatedAt);
  const judged = await judgeFirstRecords(rows, found, {
    anchor: { ...anchor, currentEpoch: epoch, epochs: [...before, next] },
    carried: new Map([[epoch, owners]]),
    now,
  });
  if ('status' in judged) return judged;
  const problem = whyNotEntered(judged, epoch, owner.person);
  if (problem) return { status: 'refused', reason: problem };

  if (replaced) await resetReceiverJudgements(turn, epoch);
  await giveUpBeaten(turn, { held, records: judged, epoch, winnerId: winner.id, nowSeconds: now });
  const installed = judged.epochs.find((each) => each.epoch === epoch);
  await installEpoch(turn, {
    epoch,
    keys,
    secret,
    winner: { id: winner.id, createdAt: rekeyCreatedAt },
    records: judged,
    owners,
    entry: 'pending',
    drop: replaced ? 'this epoch' : 'nothing',
    nowMs,
  });
  const { secret: _secret, ...frozen } = row;
  const cut = { recordId: installed?.closingId ?? '', status: 'pending' };
  await rows.put('epochTransitions', { ...frozen, phase: 'frozen', attribution: [...owners.owners], cut });
  // that epoch was opened with the key that has been beaten
  if (replaced) await rows.delete('epochTransitions', epoch + 1);
  await markInvitationJoined(rows.device, owner.person, owner.boardId);
  return { status: 'frozen', epoch };
}

/** Finds the owners of the devices that go on, as far as this device knows them. */
export async function readOwners(
  rows: BoardRows,
  { person, device }: HeldBoard['owner'],
  cutTime: number,
): Promise<CarriedOwners> {
  const self = { participant: person, prefix: devicePrefix(device), firstSeen: 0 };
  return attributeCarriedOwners([...(await rows.all('registry')), self], cutTime);
}

type FirstRecordTerms = {
  readonly anchor: BoardAnchor;
  readonly carried: ReadonlyMap<number, CarriedOwners>;
  readonly now: number;
};

/** Judges the records of the anchor's last epoch, and what they say together with those that are stored. */
export async function judgeFirstRecords(
  rows: BoardRows,
  found: readonly HeldRecord[],
  { anchor, carried: owners, now }: FirstRecordTerms,
): Promise<VerifiedRecords | Exclude<FreezeResult, { status: 'frozen' }>> {
  const held = anchor.epochs.map(({ keys }) => keys.epoch);
  const carried = new Map([...(await readCarriedOwners(rows, anchor.boardId, held)), ...owners]);
  const accepted: VerifiedRecord[] = [];
  let problem: string | undefined;
  for (const record of new Map(found.map((each) => [each.event.id, each])).values()) {
    if (accepted.length === MOST_RECORDS) break;
    const judged = verifyRecord(record, { anchor, carried, now });
    if (judged.ok) accepted.push(judged.value);
    else if (judged.reason.startsWith('carried-')) problem ??= judged.reason;
  }
  if (accepted.length === 0) return problem ? { status: 'refused', reason: problem } : { status: 'waiting-record' };

  const installed = await readHeldRecords(rows, (epoch) => epoch < anchor.currentEpoch && held.includes(epoch));
  return resolveRecords([...installed, ...accepted], anchor);
}

export function whyNotEntered({ records, epochs }: VerifiedRecords, epoch: number, person: string): string | null {
  const own = epochs.find((each) => each.epoch === epoch);
  const [closing, current] = [own?.closingId, own?.currentId].map((id) => records.find(({ event }) => event.id === id));
  const isSound = current?.body.e === epoch && closing?.body.e === epoch && closing.body.frozen?.e === epoch - 1;
  if (!isSound) return 'record-invalid';
  return closing.body.members.some(({ p }) => p === person) ? null : 'not-listed';
}
