import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardRows } from '../store/rows.ts';

const WINDOW_SECONDS = 600;

/** How many events of one device are taken with dates in one stretch of time. People don't come near it. */
const MOST_IN_WINDOW = 640;

/** The row is written with each event, so it is small: the beginnings of their ids, in one text. */
const ID_LENGTH = 16;

/** Counts an event, once however often it comes. False when it is one too many. */
export async function chargeRate(
  rows: BoardRows,
  boardId: string,
  { device, event }: { readonly device: string; readonly event: NostrEvent },
): Promise<boolean> {
  const window = Math.floor(event.created_at / WINDOW_SECONDS);
  const row = await rows.get('receiverRates', device, window);
  const count = row?.count ?? 0;
  const chargedIds = [row?.chargedIds ?? []].flat().join();
  const id = event.id.slice(0, ID_LENGTH);
  if (chargedIds.includes(id)) return true;
  const isTaken = count < MOST_IN_WINDOW;
  await rows.put('receiverRates', {
    boardId,
    device,
    window,
    count: count + 1,
    chargedIds: isTaken ? `${chargedIds},${id}` : chargedIds,
  });
  return isTaken;
}

/** The devices of which edits were left out since a moment in whole seconds. */
export async function devicesTooFast(rows: BoardRows, since: number): Promise<ReadonlySet<string>> {
  const rates = await rows.all('receiverRates');
  const over = rates.filter(({ count, window }) => count > MOST_IN_WINDOW && (window + 1) * WINDOW_SECONDS > since);
  return new Set(over.map(({ device }) => device));
}
