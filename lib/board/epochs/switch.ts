import type { KeeperChange } from '../keeper/change.ts';
import { isUnsentKeeperRekeyIntent } from '../keeper/hold.ts';
import type { KeeperIntent } from '../keeper/intent.ts';
import { remainingKeeperChange } from '../keeper/remaining-change.ts';
import type { BoardTurn } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import type { VerifiedRecords } from '../record/evidence.ts';
import { readCurrentRecord } from '../session/installed-record.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import { type FindRekey, type FollowNeeds, type FollowResult, followRekey, held } from './follow.ts';
import type { HeldBoard } from './held-board.ts';
import { readJournal } from './journal.ts';
import { chooseRekeyWinner, rekeyEpoch } from './winner.ts';

export const SWITCH_STORES = ['keeperRekeys', 'registry'] as const;

/**
 * Looks whether all others have followed another rekey into the present epoch than this device. What it has written there goes with it, under
 * the key that won.
 */
export const switchToWinningRekey = (needs: FollowNeeds): Promise<FollowResult> => followRekey(needs, findRival);

const findRival: FindRekey = async (turn, { source, owner, epochs, anchor }) => {
  const rivals = (await readJournal(turn, owner))?.rekeys.filter((event) => rekeyEpoch(event) <= anchor.currentEpoch);
  if (!rivals?.length) return { status: 'current' };
  if (rivals.some((event) => rekeyEpoch(event) === anchor.firstHeldEpoch)) return held('fork-at-checkpoint');
  if (rivals.some((event) => rekeyEpoch(event) < anchor.currentEpoch)) return held('deep-loss');
  const [parent, { winnerId = '' }] = epochs.slice(-2) as [EpochRow, EpochRow];
  const choice = chooseRekeyWinner({ candidates: rivals, source, parent: parent.keys, installedWinnerId: winnerId });
  if (choice.status === 'winner') return { event: choice.event, parent, replaced: winnerId };
  return choice.status === 'none' ? { status: 'current' } : held(choice.status);
};

type Beaten = {
  readonly held: HeldBoard;
  /** Of the rekey that won. */
  readonly records: VerifiedRecords;
  readonly epoch: number;
  readonly winnerId: string;
  readonly nowSeconds: number;
};

/** On devices of the keeper: remembers what another one's change of key has left undone. It is made after that one. */
export async function giveUpBeatenChange(turn: BoardTurn, beaten: Beaten): Promise<void> {
  const { rows, counters, save } = turn;
  const { keeperRekeyHold: hold } = counters;
  const { held: board, records, epoch, winnerId, nowSeconds: at } = beaten;
  const installed = board.epochs.find((each) => each.epoch === epoch);
  if (!board.board.creationPhase || (!hold && !installed)) return;
  const bodyOf = (each: number) => {
    const id = records.epochs.find((one) => one.epoch === each)?.currentId;
    return records.records.find(({ event }) => event.id === id)?.body;
  };
  const [previous, winner] = [bodyOf(epoch - 1), bodyOf(epoch)];
  if (!previous || !winner) return;

  const plans: KeeperIntent['plan'][] = [];
  for (const into of [epoch, epoch + 1]) {
    const intent = (await rows.get('keeperRekeys', into)) as KeeperIntent | undefined;
    if (!intent) continue;
    if (intent.phase !== 'lost') plans.push(intent.plan);
    const publication = { rekey: intent.sent.events.rekey };
    if (into > epoch && isUnsentKeeperRekeyIntent({ phase: intent.phase, publication })) {
      await rows.delete('keeperRekeys', into);
      continue;
    }
    const { secret: _secret, ...rest } = intent;
    await rows.put('keeperRekeys', { ...rest, phase: 'lost', lost: { at, winnerId }, finishedAt: at });
  }
  const stored = installed && (await rows.get('records', epoch));
  const lost = stored && readCurrentRecord(stored, installed)?.body;
  const remembered = hold?.intentId === null ? (hold.change as KeeperChange | undefined) : undefined;
  const change =
    plans.length > 0 || remembered || lost
      ? remainingKeeperChange({
          plans,
          remembered,
          removedElsewhere: lost ? removedBetween(previous, lost) : [],
          previous,
          winner,
          registry: await rows.all('registry'),
        })
      : null;
  save({ keeperRekeyHold: change && { epoch: epoch + 1, intentId: null, change, redo: true } });
}

const removedBetween = (before: BoardRecordBody, after: BoardRecordBody): readonly string[] =>
  before.members.map(({ p }) => p).filter((person) => !after.members.some(({ p }) => p === person));
