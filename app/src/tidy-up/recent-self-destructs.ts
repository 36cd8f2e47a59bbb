import { isFiniteNumber, isRecord } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { DeviceStore } from '../records/stores.ts';

/** A room has destroyed itself. Nothing tells which one it was. */
export type SelfDestructed = {
  readonly id: string;
  readonly at: Seconds;
};

const RECORD = 'quendle.destructed.v1';
const KEPT_SECONDS = 7 * 24 * 60 * 60;
const MOST_KEPT = 50;
const ID = /^[0-9a-f]{16,64}$/;

/** The newest first. */
export function recentSelfDestructs(store: DeviceStore, now: Seconds): readonly SelfDestructed[] {
  const all = readRecord(store, RECORD, readList) ?? [];
  return all.filter(({ at }) => at + KEPT_SECONDS > now).sort((a, b) => b.at - a.at || (a.id < b.id ? -1 : 1));
}

/** Once for each `id`. */
export function noteSelfDestructed(store: DeviceStore, now: Seconds, id: string): void {
  const others = recentSelfDestructs(store, now).filter((each) => each.id !== id);
  write(store, [{ id, at: now }, ...others].slice(0, MOST_KEPT));
}

export const dismissSelfDestructed = (store: DeviceStore, now: Seconds, id: string): void =>
  write(
    store,
    recentSelfDestructs(store, now).filter((each) => each.id !== id),
  );

function write(store: DeviceStore, list: readonly SelfDestructed[]): void {
  if (list.length > 0) writeRecord(store, RECORD, list);
  else store.remove(RECORD);
}

const readList = (value: unknown): readonly SelfDestructed[] | null =>
  Array.isArray(value) ? value.flatMap((each) => readEntry(each) ?? []) : null;

function readEntry(value: unknown): SelfDestructed | null {
  if (!isRecord(value) || typeof value.id !== 'string' || !ID.test(value.id) || !isFiniteNumber(value.at)) return null;
  return { id: value.id, at: value.at };
}
