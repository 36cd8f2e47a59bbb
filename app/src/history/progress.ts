import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import {
  buildHistoryImportRequest,
  type HistoryClass,
  type HistoryImportRequest,
  type ImportReceipt,
  PAGE_EVENTS,
} from './import.ts';

/** All that one relay holds is read after the first second, up to the last one and with it. */
type Stretch = readonly [after: Seconds, upTo: Seconds];

/** How far one relay has been read for one class of events. */
export type RecoveryWindow = {
  readonly relay: string;
  readonly class: HistoryClass;
  /** The newest second that is not read yet. */
  readonly until: Seconds;
  /** What need not be read again, the newest first. */
  readonly read: readonly Stretch[];
};

/** What is remembered of all runs that brought a person's history to one box. */
export type RecoveryProgress = {
  readonly version: 1;
  readonly person: string;
  /** The key of the box. */
  readonly node: string;
  readonly windows: readonly RecoveryWindow[];
  /** Events that no run hands over again, the latest last: answers of the box, and new ones that it has. */
  readonly passedOver: readonly string[];
  /** Deleted here while the box was away. The next run that reaches it says so first. */
  readonly untold: readonly string[];
};

/** A run reads as much of each relay and class that was not read before. */
export const WINDOW_SECONDS = 30 * 24 * 60 * 60;
/** Gift wraps are dated up to two days back: one that is sent tomorrow may lie there. */
export const UNSETTLED_SECONDS = 2 * 24 * 60 * 60;
export const CLASSES: readonly HistoryClass[] = ['authored', 'addressed'];
const KINDS: Readonly<Record<HistoryClass, readonly number[]>> = {
  authored: [0, 1, 3, 4, 5, 6, 7, 10_002, 30_023],
  addressed: [4, 1059],
};
const MOST_RELAYS = 32;
const MOST_WINDOWS = 64;
const MOST_PASSED_OVER = 8192;

/** Where the next run begins: with what is new, if there can be any. */
export function recoveryWindows(
  progress: Pick<RecoveryProgress, 'windows'> | null,
  relays: readonly string[],
  endTime: Seconds,
): readonly RecoveryWindow[] {
  if (!isSecond(endTime)) throw new Error('Invalid recovery end time.');
  const distinct = [...new Set(relays)];
  if (distinct.length < 1 || distinct.length > MOST_RELAYS || distinct.includes('')) {
    throw new Error(`Use 1-${MOST_RELAYS} canonical readable relays.`);
  }
  return sorted(
    distinct.flatMap((relay) =>
      CLASSES.map((side) => {
        const saved = progress?.windows.find((window) => window.relay === relay && window.class === side);
        // one that ends in the future was read while the clock was wrong: nobody knows how far
        const read = (saved?.read ?? []).filter(([, upTo]) => upTo <= endTime);
        return skipRead({ relay, class: side, until: endTime, read });
      }),
    ),
  );
}

/** A stretch that was read before is jumped over. */
export function skipRead(window: RecoveryWindow): RecoveryWindow {
  const inside = window.read.find(([after, upTo]) => after < window.until && window.until <= upTo);
  return inside ? { ...window, until: inside[0] } : window;
}

/** Goes back by so many seconds, or to what was read before. */
export function recoveryWindowRequest(
  person: string,
  { class: side, until, read }: RecoveryWindow,
  seconds = WINDOW_SECONDS,
): HistoryImportRequest {
  const readBefore = read.map(([, upTo]) => upTo).filter((upTo) => upTo < until);
  const since = Math.max(0, until - seconds, ...readBefore);
  return buildHistoryImportRequest({ class: side, person, kinds: KINDS[side], since, until, limit: PAGE_EVENTS });
}

/** Moves each window past what was read of it. One whose relay did not answer stays. */
export function advanceRecoveryWindows(
  windows: readonly RecoveryWindow[],
  receipts: readonly Pick<ImportReceipt, 'relay' | 'request' | 'terminal' | 'cursor' | 'startedAt'>[],
): readonly RecoveryWindow[] {
  return sorted(
    windows.map((window) => {
      const receipt = receipts.find(
        ({ relay, request, terminal }) =>
          (terminal === 'complete' || terminal === 'limited') &&
          relay === window.relay &&
          request.class === window.class &&
          request.filter.until === window.until,
      );
      if (!receipt) return window;
      const { cursor, request, startedAt } = receipt;
      const until = cursor === undefined ? request.filter.since : Math.max(0, Math.min(cursor, window.until - 1));
      const read = addStretch(window.read, [until, Math.min(window.until, startedAt - UNSETTLED_SECONDS)]);
      return { ...window, until, read };
    }),
  );
}

function addStretch(read: readonly Stretch[], [after, upTo]: Stretch): readonly Stretch[] {
  if (upTo <= after) return read;
  const touches = ([from, to]: Stretch) => from <= upTo && to >= after;
  const joined = [...read.filter(touches), [after, upTo] as const];
  const whole = [Math.min(...joined.map(([from]) => from)), Math.max(...joined.map(([, to]) => to))] as const;
  return [...read.filter((stretch) => !touches(stretch)), whole].sort(([a], [b]) => b - a);
}

const sorted = (windows: readonly RecoveryWindow[]): readonly RecoveryWindow[] =>
  windows.toSorted((a, b) => a.relay.localeCompare(b.relay) || a.class.localeCompare(b.class));

const isSecond = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

const isStretch = (value: unknown): value is Stretch =>
  Array.isArray(value) && value.length === 2 && isSecond(value[0]) && isSecond(value[1]) && value[0] < value[1];

const isWindow = (value: unknown): value is RecoveryWindow =>
  isRecord(value) &&
  typeof value.relay === 'string' &&
  value.relay !== '' &&
  CLASSES.includes(value.class as HistoryClass) &&
  isSecond(value.until) &&
  Array.isArray(value.read) &&
  value.read.every(isStretch);

const areIds = (value: unknown): value is readonly string[] => Array.isArray(value) && value.every(isHexKey);

function readProgress(value: unknown): RecoveryProgress | null {
  if (!isRecord(value) || value.version !== 1 || !isHexKey(value.person) || !isHexKey(value.node)) return null;
  const { person, node, windows, passedOver, untold } = value;
  if (!Array.isArray(windows) || windows.length > MOST_WINDOWS || !windows.every(isWindow)) return null;
  const names = new Set(windows.map((window) => `${window.class} ${window.relay}`));
  if (names.size < windows.length || !areIds(passedOver) || !areIds(untold)) return null;
  return { version: 1, person, node, windows, passedOver, untold };
}

export const newProgress = (person: string, node: string): RecoveryProgress => {
  if (!isHexKey(person) || !isHexKey(node)) throw new Error('History recovery needs canonical account and box keys.');
  return { version: 1, person, node, windows: [], passedOver: [], untold: [] };
};

/** What is kept of earlier runs, by the key of the box. A damaged record counts as none: then everything is read again. */
export async function loadRecoveryProgress(
  records: LargeRecords,
  person: string,
  node: string,
): Promise<RecoveryProgress> {
  const kept = readProgress(parseJson((await records.get(node)) ?? ''));
  return kept?.person === person && kept.node === node ? kept : newProgress(person, node);
}

export async function saveRecoveryProgress(records: LargeRecords, progress: RecoveryProgress): Promise<void> {
  const kept = {
    ...progress,
    windows: sorted(progress.windows),
    passedOver: progress.passedOver.slice(-MOST_PASSED_OVER),
  };
  await records.write(new Map([[progress.node, JSON.stringify(kept)]]));
}

/** What the box itself has said is no history. */
export async function passOver(
  records: LargeRecords,
  person: string,
  node: string,
  ids: Iterable<string>,
): Promise<void> {
  const progress = await loadRecoveryProgress(records, person, node);
  await saveRecoveryProgress(records, { ...progress, passedOver: [...progress.passedOver, ...ids] });
}

/** For every box that may hold the event. */
export async function leaveUntold(records: LargeRecords, id: string): Promise<void> {
  for (const text of (await records.all()).values()) {
    const progress = readProgress(parseJson(text));
    if (progress) await saveRecoveryProgress(records, { ...progress, untold: [...progress.untold, id] });
  }
}
