import { wipe } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { ClosingCut, HeldRecord, RecordsRow, RecordsView } from '../store/epoch-rows.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { type Checked, checked, must, mustPass, refuse } from '../wire/checked.ts';
import { type BoardAnchor, checkBoardAnchor } from './anchor.ts';
import { type CarriedOwners, checkCarriedDevices } from './carried.ts';
import { type BoardRecord, checkBoardRecord } from './check-record.ts';
import { type RecordChain, resolveRecordChain } from './record-chain.ts';

export type VerifiedRecord = BoardRecord & {
  /** The event in which the record came. */
  readonly sent: NostrEvent;
};

/** All records of a board that this device has, and what follows from them together. */
export type VerifiedRecords = {
  readonly records: readonly VerifiedRecord[];
  /** The epochs that this device holds, the first one first. */
  readonly epochs: readonly EpochRecords[];
};

export type EpochRecords = Pick<RecordsRow, 'epoch' | 'view' | 'currentId' | 'closingId'>;

export type RecordTerms = {
  readonly anchor: BoardAnchor;
  /** Whole seconds. */
  readonly now: number;
  /** The owners of the devices that each epoch's records carry on. */
  readonly carried: ReadonlyMap<number, CarriedOwners>;
};

/**
 * Checks all records that a device is about to trust. One bad record spoils the whole list, so the caller checks each by itself before.
 * Never throws.
 */
export const verifyReceiverRecordEvidence = (
  evidence: readonly HeldRecord[],
  terms: RecordTerms,
): Checked<VerifiedRecords> =>
  checked(() => {
    const anchor = mustPass(checkBoardAnchor(terms.anchor));
    return resolveRecords(
      evidence.map((held) => mustPass(verifyRecord(held, terms))),
      anchor,
    );
  });

/** Checks one record. That costs four signature checks and two openings, so it happens once, before the record is stored. */
export const verifyRecord = ({ epoch, event }: HeldRecord, terms: RecordTerms): Checked<VerifiedRecord> =>
  checked(() => {
    const { anchor, now, carried } = terms;
    const { boardId, authority, created } = anchor;
    const held = anchor.epochs.find(({ keys }) => keys.epoch === epoch);
    must(held !== undefined, 'record epoch is not held');
    const { keys, rekeyCreatedAt } = held;
    const scope = boardScope(keys, boardId, 'record');
    const sent = checkBoardEvent(event, { kind: BOARD_RECORD_KIND, boardId, epoch: keys, scope, rekeyCreatedAt, now });
    wipe(scope.key);
    if (sent.status !== 'accepted' || sent.type !== 'r') return refuse('record envelope is not currently accepted');
    const { participant: outerParticipant, payload } = sent;
    const record = mustPass(checkBoardRecord(payload.rec, { authority, boardId, epoch, created, outerParticipant }));
    const owners = carried.get(epoch);
    if (record.body.keep.length > 0) {
      const problem = owners ? checkCarriedDevices(record.body, owners) : 'carried-unattributed';
      if (problem) refuse(problem);
    }
    return { event: record.event, body: record.body, frozen: record.frozen, sent: event };
  });

/** Works out what checked records say together, whenever they were checked. */
export function resolveRecords(
  records: readonly VerifiedRecord[],
  { boardId, authority, firstHeldEpoch, epochs }: BoardAnchor,
): VerifiedRecords {
  const held = epochs.map(({ keys }) => keys.epoch).sort((a, b) => a - b);
  const chains = held.map((epoch) => ({ epoch, ...resolveRecordChain(records, { boardId, authority, epoch }) }));
  const cuts = chains.flatMap(({ epoch, closing }): readonly ClosingCut[] =>
    closing?.frozen ? [{ epoch: epoch - 1, keep: closing.body.keep, sv: [...closing.frozen] }] : [],
  );
  return {
    records,
    epochs: chains.map(({ epoch, current, closing, valid }) => ({
      epoch,
      view: viewOf(epoch, valid, cuts, firstHeldEpoch),
      ...(current && { currentId: current.event.id }),
      ...(closing && { closingId: closing.event.id }),
    })),
  };
}

function viewOf(
  epoch: number,
  valid: RecordChain['valid'],
  cuts: readonly ClosingCut[],
  firstHeldEpoch: number,
): RecordsView {
  const closing = cuts.find((cut) => cut.epoch === epoch);
  const people = new Set(valid.flatMap(({ body }) => body.members.map(({ p }) => p)));
  const mode = valid.some(({ body }) => body.mode === 'link') ? 'link' : 'approve';
  return {
    firstHeldEpoch,
    ...(valid.length > 0 && { current: { epoch, mode, members: [...people].sort() } }),
    ...(closing && { closing }),
    priorClosings: cuts.filter((cut) => cut.epoch < epoch),
  };
}
