import { isRecord } from '../../check.ts';
import { wipe } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import {
  assertCompleteStoredQuery,
  type StoredQuery,
  type StoredQueryOutcome,
  verifyEventUncached,
} from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { type BoardAnchor, checkBoardAnchor, type HeldEpoch } from './anchor.ts';
import { checkBoardRecord, type ExpectedRecord } from './check-record.ts';

export type RecordsRead = {
  readonly anchor: BoardAnchor;
  /** The query of `BoardRelays`, which checks signatures and leaves out strangers' events. */
  readonly query: StoredQuery;
  /** Whole seconds. */
  readonly now: number;
  /** The keys with which the board's keeper is known to sign. */
  readonly keeperKeys?: readonly string[];
  readonly signal?: AbortSignal | undefined;
};

/** A record in the event in which it was sent. */
export type ReturnedRecord = HeldRecord & { readonly returnedBy: readonly string[] };

export type ReadRecords = {
  readonly records: readonly ReturnedRecord[];
  /** The records whose date lies ahead. */
  readonly future: readonly ReturnedRecord[];
  readonly sources: readonly { readonly epoch: number; readonly result: StoredQueryOutcome }[];
};

/** The most that is kept of one epoch. */
const MAX_BYTES = 8_388_608;

/** Reads the records of all epochs whose keys are held, the latest epoch first. Throws when no relay has given all that it holds. */
export async function readBoardRecords(read: RecordsRead): Promise<ReadRecords> {
  const anchor = checkBoardAnchor(read.anchor);
  if (!anchor.ok) throw new Error(anchor.reason);
  const epochs = anchor.value.epochs.toSorted((a, b) => b.keys.epoch - a.keys.epoch);
  const found: EpochRecords[] = [];
  for (const epoch of epochs) found.push(await readEpoch(epoch, read));
  return {
    records: found.flatMap(({ records }) => records),
    future: found.flatMap(({ future }) => future),
    sources: found.map(({ epoch, result }) => ({ epoch, result })),
  };
}

type EpochRecords = Pick<ReadRecords, 'records' | 'future'> & ReadRecords['sources'][number];

async function readEpoch(held: HeldEpoch, read: RecordsRead): Promise<EpochRecords> {
  const { anchor, query, now, keeperKeys = [], signal } = read;
  const { boardId, authority, created } = anchor;
  const { keys, rekeyCreatedAt } = held;
  const { epoch } = keys;
  const scope = boardScope(keys, boardId, 'record');
  const expected = { kind: BOARD_RECORD_KIND, boardId, epoch: keys, scope, rekeyCreatedAt, isVerified: true } as const;
  const found = new Map<string, { readonly event: NostrEvent; readonly isAhead: boolean; readonly relays: string[] }>();
  let bytes = 0;

  function take(event: NostrEvent, relay?: string): void {
    if (!relay) throw new Error('Board record has no configured source');
    const known = found.get(event.id);
    if (known) return void known.relays.push(relay);
    const checked = checkBoardEvent(event, { ...expected, now });
    const isAhead = checked.status === 'held';
    const sent = isAhead ? checkBoardEvent(event, { ...expected, now: event.created_at }) : checked;
    if (sent.status !== 'accepted' || sent.type !== 'r') return;
    const { participant: outerParticipant, payload } = sent;
    if (!isRecordOf(payload.rec, { authority, boardId, epoch, created, outerParticipant })) return;
    bytes += event.content.length;
    if (bytes > MAX_BYTES) throw new Error('Board-record query exceeds its byte bound');
    found.set(event.id, { event, isAhead, relays: [relay] });
  }

  // without a limit: a member could fill it, and hide the records from newcomers
  const all = { kinds: [BOARD_RECORD_KIND], '#d': [scope.id] };
  const filters = keeperKeys.length > 0 ? [{ ...all, authors: keeperKeys }, all] : [all];
  try {
    const result: unknown = await query(filters, take, signal);
    assertCompleteStoredQuery(result);
    const list = (wantsAhead: boolean) =>
      [...found.values()]
        .filter(({ isAhead }) => isAhead === wantsAhead)
        .map(({ event, relays }) => ({ epoch, event, returnedBy: relays }));
    return { epoch, result, records: list(false), future: list(true) };
  } finally {
    wipe(scope.key);
  }
}

function isRecordOf(record: NostrEvent, expected: ExpectedRecord): boolean {
  const checked = checkBoardRecord(record, expected);
  if (!checked.ok && isFromNewerVersion(record, expected)) {
    throw new Error(`Authenticated board record is unsupported: ${checked.reason}`);
  }
  return checked.ok;
}

/** Whether the authority did sign a record for this that does not pass `checkBoardRecord`. */
export function isFromNewerVersion(record: NostrEvent, expected: ExpectedRecord): boolean {
  const { authority, boardId, epoch, outerParticipant } = expected;
  const body = parseJson(record.content);
  const isMeant = isRecord(body) && body.b === boardId && body.e === epoch && body.keeper === outerParticipant;
  return isMeant && record.pubkey === authority && verifyEventUncached(record);
}
