import type { ClientRow } from '../store/document-rows.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import type { ClockId } from '../store/received-rows.ts';
import { type ArrivedEdit, RECEIVE_STORES, type ReceiveContext, type ReceiveNeeds } from './context.ts';
import { inEpoch, readWaiting } from './drain.ts';
import { trimJudgedUpdates } from './judged.ts';
import { judgeUpdatePolicy } from './policy.ts';
import { settleEdit } from './settle.ts';
import { listWaiting, type WaitingEdit } from './waiting.ts';

/**
 * Gives up on edits of closed epochs that build on something that will never come. That is known only of epochs that relays have given from
 * their beginning, now (`fullEpochs`) or before. Gives how many edits that were. They are tried again when the missing one comes after all.
 */
export async function giveUpFrozenWaits(needs: ReceiveNeeds, fullEpochs: readonly number[]): Promise<number> {
  const { session, clock } = needs;
  const hopeless = await session.turn(RECEIVE_STORES, async (turn) => {
    const { rows, counters } = turn;
    const { receiverGeneration: generation, fullyRead } = counters;
    const before = fullyRead?.generation === generation ? fullyRead.epochs : [];
    const epochs = [...new Set([...before, ...fullEpochs])].sort((a, b) => a - b);
    if (epochs.length > before.length) turn.save({ fullyRead: { generation, epochs } });
    if (epochs.length === 0) return [];
    const closings = new Map<number, ClosingCut>();
    for (const { epoch, view } of await rows.all('records')) {
      if (epochs.includes(epoch) && view.closing?.epoch === epoch) closings.set(epoch, view.closing);
    }
    if (closings.size === 0) return [];
    const { edits, isStuck } = await listWaiting(turn, clock.nowMs());
    const clients = await rows.all('clients');
    return edits.filter((edit) => {
      const closing = closings.get(edit.epoch);
      return closing && isStuck(edit) && edit.missing?.some((id) => isImpossible(id, closing, clients));
    });
  });
  let count = 0;
  for (const edit of hopeless) {
    const isGivenUp = await inEpoch(needs, edit.epoch, (context) => giveUp(context, edit));
    if (isGivenUp === true) count += 1;
  }
  return count;
}

/** Its writer has gone on under another id, or was not taken along into the next epoch. */
function isImpossible({ client }: ClockId, { keep, sv }: ClosingCut, clients: readonly ClientRow[]): boolean {
  const owner = clients.find(({ clientId }) => clientId === client);
  if (!owner) return false;
  const { k, devicePrefix: prefix } = owner;
  const hasMovedOn = k !== undefined && clients.some((other) => other.devicePrefix === prefix && (other.k ?? 0) > k);
  return hasMovedOn || (!keep.includes(prefix) && !sv.some(([id]) => id === client));
}

async function giveUp(context: ReceiveContext, waiting: WaitingEdit): Promise<boolean> {
  const edit = await readWaiting(context, waiting);
  if (!edit || !isReady(context, edit)) return false;
  const { missing = [] } = waiting;
  await settleEdit(context, edit, { status: 'refused', judgement: { reason: 'impossible', missing } });
  await trimJudgedUpdates(context.turn.rows);
  return true;
}

const isReady = ({ epoch, view, device: self }: ReceiveContext, { parts, payload }: ArrivedEdit): boolean =>
  parts.every(({ participant, device, isRetiredOwn }) => {
    if (device === self && !isRetiredOwn) return false;
    return judgeUpdatePolicy(epoch, participant, device, payload, view).kind === 'ready';
  });
