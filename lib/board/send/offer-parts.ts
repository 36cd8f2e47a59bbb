import type { BoardRelays } from '../ports.ts';
import type { RelayPace } from '../relays/budget.ts';
import { type Published, publishBoardEvent } from '../relays/publish.ts';
import { pauseLeft } from '../relays/relay-pause.ts';
import type { Delivery, SignedRow } from '../store/sent-rows.ts';
import { nextPause, pausesOfOthers } from './receipts.ts';
import type { RunSenderTurn, SenderTurn } from './sender-turn.ts';
import type { UnsentPart } from './sign-parts.ts';

/** What to do next so that a relay has all of something. */
export type PartOffer =
  | { readonly next: 'nothing' }
  | { readonly next: 'wait'; readonly ms: number }
  | { readonly next: 'send'; readonly eventId: string; readonly bytes: Uint8Array };

export type DeliveryNeeds = {
  readonly relays: Pick<BoardRelays, 'publish'>;
  readonly pace: RelayPace;
  readonly turn: RunSenderTurn;
  offer(turn: SenderTurn, relay: string): Promise<PartOffer>;
  /** Notes what became of an event. */
  record(turn: SenderTurn, result: Published): Promise<void>;
};

export const NOT_SENT: Delivery = { returnedBy: {}, relayBackoff: [] };

/**
 * Brings one relay what it lacks, one event at a time, and leaves edits their share of what the relay takes. Gives after how many milliseconds
 * to go on, or 0 when there is nothing more to do.
 */
export const createDelivery =
  ({ relays, pace, turn, offer, record }: DeliveryNeeds) =>
  async (relay: string, signal: AbortSignal): Promise<number> => {
    for (;;) {
      signal.throwIfAborted();
      const found = await turn((step) => offer(step, relay));
      if (found.next === 'nothing') return 0;
      if (found.next === 'wait') return found.ms;
      const waitMs = pace.take(relay, 'other');
      if (waitMs > 0) return waitMs;
      const result = await publishBoardEvent({ relays, relay, bytes: found.bytes, signal });
      await turn((step) => record(step, result));
    }
  };

export const hasReturned = ({ returnedBy }: Delivery, relay: string, eventIds: readonly string[]): boolean =>
  eventIds.every((id) => returnedBy[relay]?.includes(id));

/** Chooses the next of these events for a relay, and notes that it may be there from now on. */
export async function offerPart(
  { rows, nowMs }: SenderTurn,
  delivery: Delivery,
  relay: string,
  eventIds: readonly string[],
): Promise<PartOffer> {
  const eventId = eventIds.find((id) => !hasReturned(delivery, relay, [id]));
  if (eventId === undefined) return { next: 'nothing' };
  const ms = pauseLeft(delivery.relayBackoff, relay, nowMs);
  if (ms > 0) return { next: 'wait', ms };
  const row = await rows.get('signed', eventId);
  if (row?.origin !== 'local') throw new Error('A signed event of this device is missing');
  if (!row.possiblyPublished) await rows.put('signed', { ...row, possiblyPublished: true });
  return { next: 'send', eventId, bytes: row.bytes };
}

export function afterSending(
  delivery: Delivery,
  { relay, eventId, status }: Pick<Published, 'relay' | 'eventId' | 'status'>,
  nowMs: number,
): Delivery {
  const { returnedBy, relayBackoff } = delivery;
  const others = pausesOfOthers({ relayBackoff }, relay);
  if (status !== 'returned') {
    return { returnedBy, relayBackoff: [...others, nextPause({ relayBackoff }, relay, nowMs)] };
  }
  const returned = [...new Set([...(returnedBy[relay] ?? []), eventId])];
  return { returnedBy: { ...returnedBy, [relay]: returned }, relayBackoff: others };
}

/** Keeps events that are still to be sent. */
export async function keepSigned(
  { rows, activity }: SenderTurn,
  parts: readonly UnsentPart[],
  as: Pick<Extract<SignedRow, { readonly origin: 'local' }>, 'memberNote' | 'snapshotKind'>,
): Promise<readonly string[]> {
  const { boardId, epoch, device: devicePubkey } = activity;
  for (const { eventId, bytes, createdAt } of parts) {
    const own = { boardId, epoch, eventId, createdAt, bytes, devicePubkey, origin: 'local' } as const;
    await rows.put('signed', { ...own, ...as, possiblyPublished: false, returnedBy: [] });
  }
  return parts.map(({ eventId }) => eventId);
}
