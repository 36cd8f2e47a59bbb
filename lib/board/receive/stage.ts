import type { NostrEvent } from '../../nostr/event.ts';
import type { InboxRow, MissingClocks, WholePart } from '../store/received-rows.ts';
import type { ArrivedPart, ReceiveContext, ReceiveResult } from './context.ts';
import { hasRoom, putInbox } from './inbox.ts';
import { byteLengthOf } from './settle.ts';

type Kept = MissingClocks & {
  /** For what it waits. */
  readonly reason: string;
  readonly whole?: WholePart;
  readonly rateCounted?: boolean;
};

const MOST_FUTURE_EVENTS = 256;
const FUTURE_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;

/** Keeps an edit, or a part of one, until something else has come. */
export async function stagePart(context: ReceiveContext, part: ArrivedPart, kept: Kept): Promise<ReceiveResult> {
  const { turn, boardId, epoch, now } = context;
  const { event, participant, device, relays, row, isRetiredOwn } = part;
  const byteLength = row?.byteLength ?? byteLengthOf(event);
  if (!row && !hasRoom(turn, participant, byteLength)) return { status: 'inbox-full' };
  const next: InboxRow = {
    boardId,
    eventId: event.id,
    event,
    epoch,
    participant,
    device,
    byteLength,
    receivedAt: row?.receivedAt ?? now,
    relays,
    ...(row?.rateCounted && { rateCounted: true }),
    ...kept,
    ...(isRetiredOwn && { retiredOwn: true }),
  };
  const isKnown = row?.reason === next.reason && row.relays?.length === relays.length && !kept.missing;
  if (!isKnown) await putInbox(turn, next, row);
  if (row) return { status: 'duplicate' };
  await turn.rows.delete('future', event.id);
  return { status: 'staged', reason: kept.reason };
}

/** Keeps an event whose date lies ahead. It is taken once that has come. */
export async function stageFuture(
  { turn: { rows }, boardId, epoch, now }: ReceiveContext,
  event: NostrEvent,
  relay: string,
): Promise<ReceiveResult> {
  const known = await rows.get('future', event.id);
  if (known) {
    const relays = [...new Set([...(known.relays ?? []), relay])];
    if (relays.length !== known.relays?.length) await rows.put('future', { ...known, relays });
    return { status: 'duplicate' };
  }
  if ((await rows.count('future')) >= MOST_FUTURE_EVENTS) await makeRoom(rows, now);
  const at = event.created_at;
  await rows.put('future', { boardId, eventId: event.id, event, epoch, at, receivedAt: now, relays: [relay] });
  return { status: 'future' };
}

async function makeRoom(rows: ReceiveContext['turn']['rows'], now: number): Promise<void> {
  const oldestFirst = (await rows.all('future')).toSorted((a, b) => a.receivedAt - b.receivedAt);
  const old = oldestFirst.filter(({ receivedAt }) => now - receivedAt >= FUTURE_LIFETIME_MS);
  for (const { eventId } of old.length > 0 ? old : oldestFirst.slice(0, 1)) await rows.delete('future', eventId);
}
