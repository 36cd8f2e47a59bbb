import { isWholeNumber } from '../../check.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import type { InboxRow } from '../store/received-rows.ts';
import type { SignedRow } from '../store/sent-rows.ts';
import { applyEdit } from './apply.ts';
import {
  type ArrivedPart,
  openContext,
  RECEIVE_STORES,
  type ReceiveContext,
  type ReceiveNeeds,
  type ReceiveResult,
  type ReceiveSource,
} from './context.ts';
import { noteOwed } from './cursors.ts';
import { noteDevice } from './note-device.ts';
import { isHeldBack, judgeUpdatePolicy } from './policy.ts';
import { isQuarantined } from './quarantine.ts';
import { readPart } from './read-part.ts';
import { stageFuture, stagePart } from './stage.ts';
import { receiveWholePart } from './wholes.ts';

/**
 * Takes in one event, in one turn, and says what became of it. Throws only when nothing can be stored. After a result that `freesOthers`,
 * the caller goes through the waiting edits once there is nothing else to receive.
 */
export async function receiveUpdateEvent(
  needs: ReceiveNeeds,
  received: unknown,
  source: ReceiveSource & {
    /** Whether the signature was checked before, as for all events that `BoardRelays` gives. */
    readonly isVerified?: boolean;
  },
): Promise<ReceiveResult> {
  const { epoch, relay, isVerified = false } = source;
  const event = readEvent(received);
  if (!event) return refused('event cannot be cloned for durable receiver');
  if (!isWholeNumber(epoch) || epoch < 0 || !relay) return refused('invalid receiver source');
  return needs.session.turn(RECEIVE_STORES, async (turn) => {
    const { rows } = turn;
    const [context, standing, signed, row] = await Promise.all([
      openContext(needs, turn, epoch),
      rows.get('relays', relay),
      rows.get('signed', event.id),
      rows.get('inbox', event.id),
    ]);
    if (typeof context === 'string') return { status: 'deferred', reason: context };
    if (!standing?.receiverEpochs.includes(epoch)) {
      return { status: 'deferred', reason: 'relay is not in authenticated current/grace policy' };
    }
    const result = await decide(context, event, { relay, isVerified, signed, row });
    if (isOwed(result)) {
      await noteOwed(rows, { boardId: context.boardId, epoch, stream: context.stream, relay }, event);
    }
    return result;
  });
}

/** Whether the event was not kept, although it may count. */
export const isOwed = ({ status }: ReceiveResult): boolean => status === 'deferred' || status === 'inbox-full';

type Arrival = {
  readonly relay: string;
  readonly isVerified: boolean;
  /** The rows of the event: `signed` when it was settled before, `row` when it waits. */
  readonly signed: SignedRow | undefined;
  readonly row: InboxRow | undefined;
};

async function decide(
  context: ReceiveContext,
  event: NostrEvent,
  { relay, isVerified, signed: known, row }: Arrival,
): Promise<ReceiveResult> {
  const isDone = known && isSettled(known, context);
  if (isDone && isVerified) return noteRelay(context, known, relay);
  const relays = [...new Set([...(row?.relays ?? []), relay])];
  const part = readPart(context, event, relays, { row, isVerified });
  if ('reason' in part) return part;
  if ('status' in part) return stageFuture(context, event, relay);
  if (known && (isDone || (known.origin === 'local' && !part.isRetiredOwn))) return noteRelay(context, known, relay);
  return receivePart(context, part);
}

/** Takes an event whose sender is known. */
export async function receivePart(context: ReceiveContext, part: ArrivedPart): Promise<ReceiveResult> {
  const { turn, epoch, view, blocked, device: ownDevice } = context;
  const { participant, device, payload, isRetiredOwn } = part;
  await noteDevice(context, part);
  // this device has lost an edit of its own: only a reading of the whole board can tell what else is missing
  if (device === ownDevice && !isRetiredOwn) return stagePart(context, part, { reason: 'own-catch-up' });
  if (turn.counters.repairPending) return { status: 'deferred', reason: 'closing cut repair is pending' };
  if (isQuarantined(blocked, participant)) return stagePart(context, part, { reason: 'quarantined' });
  if (isHeldBack(turn.counters, device)) return stagePart(context, part, { reason: 'keeper-rekey' });
  if (payload.of > 1) return receiveWholePart(context, part);

  const verdict = judgeUpdatePolicy(epoch, participant, device, payload, view);
  if (verdict.kind === 'wait') return stagePart(context, part, { reason: verdict.reason });
  const { k, yBytes, ranges = new Map() } = payload;
  const rejection = verdict.kind === 'judge' ? verdict.reason : undefined;
  return applyEdit(context, { parts: [part], payload: { k, yBytes, ranges } }, rejection);
}

/**
 * Whether the event needs no second look. Once the document was built anew, edits of this device count as those of others, and each is
 * judged once more.
 */
function isSettled(known: SignedRow, { turn }: ReceiveContext): boolean {
  if (known.origin === 'remote') return known.status !== 'reoffer';
  const { retiredBelowK } = turn.counters;
  return !retiredBelowK || known.judgedBelowK === retiredBelowK;
}

async function noteRelay({ turn }: ReceiveContext, known: SignedRow, relay: string): Promise<ReceiveResult> {
  if (known.origin === 'remote' && !known.relays.includes(relay)) {
    await turn.rows.put('signed', { ...known, relays: [...known.relays, relay] });
  }
  return { status: 'duplicate' };
}

const refused = (reason: string): ReceiveResult => ({ status: 'refused', reason });
