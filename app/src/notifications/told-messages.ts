import { isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/** By their keys, with the second in which they were sent. */
export type ToldMessages = ReadonlyMap<string, number>;

const TOLD = 'quendle.told.v1';
/** A flood of messages is told again in part. */
const MOST_TOLD = 256;

/** Of which messages somebody was told here lately, also before the program began anew. */
export const toldMessages = (store: PersonStore): ToldMessages => readRecord(store, TOLD, readTold) ?? new Map();

/** What was sent before `since` needs no place: nobody is told of it any more. */
export function noteTold(store: PersonStore, messages: Iterable<readonly [string, number]>, since: Seconds): void {
  const told = new Map([...toldMessages(store), ...messages]);
  const recent = [...told].filter(([, sentAt]) => sentAt >= since);
  try {
    writeRecord(store, TOLD, recent.slice(-MOST_TOLD));
  } catch (error) {
    console.warn('After the next start, notices may come again:', error);
  }
}

function readTold(value: unknown): ToldMessages | null {
  if (!Array.isArray(value)) return null;
  const isTold = (each: unknown): each is [string, number] =>
    Array.isArray(each) && typeof each[0] === 'string' && isWholeNumber(each[1]);
  return new Map(value.filter(isTold));
}
