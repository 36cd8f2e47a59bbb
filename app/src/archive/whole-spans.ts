import type { WholeSpans } from '../../../lib/chat/archive-port.ts';
import type { WholeSpan } from '../../../lib/chat/whole-span.ts';
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

const SPANS = 'quendle.whole-spans.v1.';
/** A room has its conversations under each key of a month. */
const MOST_SPANS = 128;

/**
 * Since when and until when nothing is missing in what was kept of a room's conversations. Each person has their own, because
 * what somebody blocks is not kept.
 */
export function createWholeSpans(store: PersonStore, roomId: string, askDaily: WholeSpans['askDaily']): WholeSpans {
  const record = SPANS + roomId;
  const read = () => readRecord(store, record, readSpans) ?? new Map<string, WholeSpan>();

  return {
    askDaily,
    get: (name) => read().get(name) ?? null,
    set(name, span) {
      const spans = read();
      if (span) spans.set(name, span);
      else if (!spans.delete(name)) return;
      try {
        writeRecord(store, record, [...spans].slice(-MOST_SPANS));
      } catch {
        // the storage is full, and what stands there may not be true any more: relays are asked for everything again
        store.remove(record);
      }
    },
  };
}

function readSpans(value: unknown): Map<string, WholeSpan> | null {
  return Array.isArray(value) ? new Map(value.flatMap((each) => readNamed(each) ?? [])) : null;
}

function readNamed(value: unknown): [[string, WholeSpan]] | null {
  const [name, span] = Array.isArray(value) ? value : [];
  if (typeof name !== 'string' || !isRecord(span)) return null;
  const { from, until, askedAt, isOver } = span;
  if (!isWholeNumber(from) || !isWholeNumber(until) || !isWholeNumber(askedAt) || typeof isOver !== 'boolean')
    return null;
  return [[name, { from, until, askedAt, isOver }]];
}
