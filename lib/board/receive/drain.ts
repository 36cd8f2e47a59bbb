import { applyTogether } from './apply.ts';
import {
  type ArrivedEdit,
  openContext,
  RECEIVE_STORES,
  type ReceiveContext,
  type ReceiveNeeds,
  type ReceiveResult,
} from './context.ts';
import { deleteInbox } from './inbox.ts';
import { readPart } from './read-part.ts';
import { isOwed, receivePart } from './receive.ts';
import { listWaiting, type WaitingEdit, waitingForEachOther } from './waiting.ts';
import { completeWhole, readWhole } from './wholes.ts';

/**
 * Tries what waits until nothing more of it can be taken, and gives how many edits that were. Each has a turn of its own: a person who
 * writes meanwhile waits for one of them at most. To be called after whatever can make waiting edits ready.
 */
export async function drainReceiverInbox(needs: ReceiveNeeds): Promise<number> {
  const { session, clock } = needs;
  let count = 0;
  for (let isDone = false; !isDone; ) {
    isDone = true;
    const waiting = await session.turn(RECEIVE_STORES, (turn) => listWaiting(turn, clock.nowMs()));
    for (const edit of waiting.edits) {
      if (waiting.isStuck(edit)) continue;
      const result = await inEpoch(needs, edit.epoch, (context) => tryAgain(context, edit));
      if (isTaken(result)) {
        count += 1;
        waiting.taken(edit);
      }
      if (isTaken(result) || result.freesOthers) isDone = false;
    }
    if (!isDone) continue;
    const linked = waitingForEachOther(waiting);
    for (const epoch of new Set(linked.map((edit) => edit.epoch))) {
      const edits = linked.filter((edit) => edit.epoch === epoch);
      const result = await inEpoch(needs, epoch, (context) => tryTogether(context, edits));
      if (!isTaken(result)) continue;
      count += edits.length;
      isDone = false;
    }
  }
  return count;
}

const isTaken = ({ status }: ReceiveResult) => status === 'applied' || status === 'covered';

/** Runs a step on one epoch, or gives why that can't be looked at now. */
export const inEpoch = <T>(
  needs: ReceiveNeeds,
  epoch: number,
  step: (context: ReceiveContext) => Promise<T>,
): Promise<T | ReceiveResult> =>
  needs.session.turn(RECEIVE_STORES, async (turn) => {
    const context = await openContext(needs, turn, epoch);
    return typeof context === 'string' ? { status: 'deferred', reason: context } : step(context);
  });

/** Null when it can't be put together any more. */
export async function readWaiting(
  context: ReceiveContext,
  { eventId, parts }: WaitingEdit,
): Promise<ArrivedEdit | null> {
  if (parts) {
    const whole = await readWhole(context, parts);
    return 'status' in whole ? null : whole;
  }
  const row = await context.turn.rows.get('inbox', eventId);
  const part = row && readPart(context, row.event, row.relays ?? [], { row, isVerified: false });
  if (!part || 'status' in part || !part.payload.ranges) return null;
  const { k, yBytes, ranges } = part.payload;
  return { parts: [part], payload: { k, yBytes, ranges } };
}

async function tryAgain(context: ReceiveContext, { eventId, parts }: WaitingEdit): Promise<ReceiveResult> {
  const { rows } = context.turn;
  if (parts) return completeWhole(context, parts);
  const [row, future] = await Promise.all([rows.get('inbox', eventId), rows.get('future', eventId)]);
  const found = row ?? future;
  if (!found) return { status: 'duplicate' };
  const part = readPart(context, found.event, found.relays ?? [], { row, isVerified: false });
  if ('status' in part) {
    // the clock was set back since the edit was looked up
    if (part.status === 'held') return { status: 'future' };
    if (row) await deleteInbox(context.turn, row);
    if (future) await rows.delete('future', eventId);
    return { status: 'refused' };
  }
  const result = await receivePart(context, part);
  // the event has an outcome, or waits in the inbox now
  if (future && !isOwed(result)) await rows.delete('future', eventId);
  return result;
}

async function tryTogether(context: ReceiveContext, waiting: readonly WaitingEdit[]): Promise<ReceiveResult> {
  const edits: ArrivedEdit[] = [];
  for (const each of waiting) {
    const edit = await readWaiting(context, each);
    if (!edit) return { status: 'staged' };
    edits.push(edit);
  }
  return applyTogether(context, edits);
}
