import type { GiveUpBeaten } from '../epochs/freeze.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import type { KeeperChange } from './change.ts';
import { isUnsentKeeperRekeyIntent } from './hold.ts';
import type { KeeperIntent } from './intent.ts';
import { remainingKeeperChange } from './remaining-change.ts';

/** Remembers which changes another device of the keeper has left undone with its key. They are made after that one. */
export const giveUpBeatenChange: GiveUpBeaten = async (turn, beaten) => {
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
};

const removedBetween = (before: BoardRecordBody, after: BoardRecordBody): readonly string[] =>
  before.members.map(({ p }) => p).filter((person) => !after.members.some(({ p }) => p === person));
