import { fromBase64url, wipe } from '../../crypto/bytes.ts';
import { readEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { decodeCanonicalStateVector } from '../encoding/state-vector.ts';
import type { EpochRow, RecordsRow } from '../store/epoch-rows.ts';
import { decodeBoardContent } from '../wire/seal.ts';
import type { BoardRecordBody } from './check-record.ts';
import type { VerifiedRecord } from './verify-record.ts';

/**
 * Records that were opened already, by the ids of their events. Each step of sending needs one, and opening it takes longer than all else
 * there.
 */
const opened = new Map<string, VerifiedRecord>();
const MOST_OPENED = 64;

/** Gives the epoch's record that holds now. */
export function readCurrentRecord(records: RecordsRow, epoch: EpochRow): VerifiedRecord | null {
  for (const { event } of records.held) {
    const known = opened.get(event.id);
    if (known && known.event.id === records.currentId) return known;
  }
  for (const record of openHeldRecords(records, epoch)) {
    if (record.event.id !== records.currentId) continue;
    if (opened.size >= MOST_OPENED) opened.clear();
    opened.set(record.sent.id, record);
    return record;
  }
  return null;
}

/**
 * Opens the records that this device has stored of an epoch. They were judged before they were stored: judging takes many times longer than
 * opening.
 */
export function* openHeldRecords({ boardId, held }: RecordsRow, { keys }: EpochRow): Generator<VerifiedRecord> {
  const scope = boardScope(keys, boardId, 'record');
  try {
    for (const { event: sent } of held) {
      const content = decodeBoardContent(sent.content, scope.key, BOARD_RECORD_KIND);
      const event = content.ok ? readEvent(content.value.rec) : null;
      if (!event) continue;
      const body = parseJson(event.content) as BoardRecordBody;
      const cut = body.frozen && decodeCanonicalStateVector(fromBase64url(body.frozen.sv));
      yield { event, body, frozen: cut?.ok ? cut.entries : null, sent };
    }
  } finally {
    wipe(scope.key);
  }
}

type Endpoints = 'relays' | 'servers';

/** The relays or servers of the board at a time in whole seconds. For a while, they include those that the board has left. */
export function endpointsAt(body: BoardRecordBody, which: Endpoints, at: number): readonly string[] {
  const left = body.grace && at < body.grace.until ? body.grace[which] : [];
  return [...new Set([...body[which], ...left])];
}
