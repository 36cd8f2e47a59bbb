import type { BoardRecord, BoardRecordBody } from '../record/check-record.ts';
import { graceAfter, type Places } from './change.ts';

/**
 * Takes a move of the board into the next epoch, whose first record was signed before it. Null when there is nothing to take along, "full"
 * when too many places were left lately.
 */
export function bridgeRecordBody(
  { event, body }: Pick<BoardRecord, 'event' | 'body'>,
  { relays, servers }: Places,
  at: number,
): BoardRecordBody | 'full' | null {
  if (String(relays) === String(body.relays) && String(servers) === String(body.servers)) return null;
  const grace = graceAfter(body, { relays, servers }, at);
  if (grace === 'full') return grace;
  return { ...body, seq: body.seq + 1, prev: event.id, relays, servers, grace };
}
