import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardRows } from '../store/rows.ts';

const WINDOW_SECONDS = 600;

/** How many events of one device are taken with dates in one stretch of time. People don't come near it. */
const MOST_IN_WINDOW = 640;

/** Counts an event, once however often it comes. False when it is one too many. */
export async function chargeRate(
  rows: BoardRows,
  boardId: string,
  { device, event }: { readonly device: string; readonly event: NostrEvent },
): Promise<boolean> {
  const window = Math.floor(event.created_at / WINDOW_SECONDS);
  const row = await rows.get('receiverRates', device, window);
  const count = row?.count ?? 0;
  const chargedIds = row?.chargedIds ?? [];
  if (chargedIds.includes(event.id)) return true;
  const isTaken = count < MOST_IN_WINDOW;
  await rows.put('receiverRates', {
    boardId,
    device,
    window,
    count: count + 1,
    chargedIds: isTaken ? [...chargedIds, event.id] : chargedIds,
  });
  return isTaken;
}
