import * as Y from 'yjs';
import { fromBase64 } from '../../chat/base64.ts';
import { randomBytes, toBase64, toHex } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import type { LargeRecords } from '../../storage/large-records.ts';

/** The room's board as this device keeps it: it opens without a network, and what was not sent goes out the next time. */
export type DeviceCopy = {
  /** What was kept when it was opened, in the order in which it is to be applied. */
  readonly updates: readonly Uint8Array[];
  keep(update: Uint8Array): void;
  /** False while the disk takes nothing. */
  readonly isKept: boolean;
  readonly error: string | null;
  /** Resolves when everything is on the disk, as far as it could be written. */
  close(): Promise<void>;
};

export type DeviceCopyNeeds = {
  readonly records: Pick<LargeRecords, 'all' | 'write'>;
  readonly clock: Pick<Clock, 'later'>;
  /** All of it as one update. */
  whole(): Uint8Array;
  /** What cannot be on the board yet. */
  waiting(): Uint8Array | null;
  onChange(): void;
};

const WAIT_MS = 250;
const RETRY_MS = 5000;
/** Then one takes the place of all. */
const MOST_RECORDS = 128;
/** The name of the record with what waits. It is applied last: any member may have written it under the id of this device. */
const WAITING = 'waiting';

const CANNOT_READ = 'This board could not be read from this device; it is open here from the room';
const READ_IN_PART =
  'Part of the copy of this board kept on this device could not be read. It has been left as it is; the rest is open';
const CANNOT_SAVE = 'This board could not be saved on this device; it stays open here and with the room';

export async function openDeviceCopy({
  records,
  clock,
  whole,
  waiting,
  onChange,
}: DeviceCopyNeeds): Promise<DeviceCopy> {
  let readError: string | null = null;
  let writeError: string | null = null;
  let unsaved: readonly Uint8Array[] = [];
  let writing: Promise<void> | null = null;
  let stopTimer: (() => void) | null = null;

  const kept = await records.all().catch((error): ReadonlyMap<string, string> => {
    console.warn('The copy of a room’s board could not be read:', error);
    readError = CANNOT_READ;
    return new Map();
  });
  const inOrder = [...kept].sort(([a], [b]) => Number(a === WAITING) - Number(b === WAITING));
  const read = inOrder.map(([name, text]) => ({ name, update: fromBase64(text) }));
  const sound = read.filter((each): each is { name: string; update: Uint8Array } => each.update !== null);
  if (sound.length < read.length) readError = READ_IN_PART;
  let names = sound.map(({ name }) => name).filter((name) => name !== WAITING);
  let keptWaiting = kept.get(WAITING) ?? null;

  function saveIn(milliseconds: number): void {
    stopTimer ??= clock.later(() => {
      stopTimer = null;
      void save();
    }, milliseconds);
  }

  function save(): Promise<void> {
    writing ??= write().finally(() => {
      writing = null;
    });
    return writing;
  }

  async function write(): Promise<void> {
    const taken = unsaved;
    const waits = waiting();
    const late = waits && toBase64(waits);
    if (taken.length === 0 && late === keptWaiting) return;
    const isWhole = taken.length === 0 || names.length >= MOST_RECORDS;
    const replaced = isWhole ? names : [];
    const name = toHex(randomBytes(16));
    const changes = new Map<string, string | null>(replaced.map((old) => [old, null]));
    changes.set(name, toBase64(isWhole ? whole() : Y.mergeUpdates([...taken])));
    if (late !== keptWaiting) changes.set(WAITING, late);
    const hadFailed = writeError !== null;
    try {
      await records.write(changes);
      names = [...names.slice(replaced.length), name];
      keptWaiting = late;
      unsaved = unsaved.slice(taken.length);
      writeError = null;
      if (unsaved.length > 0) saveIn(WAIT_MS);
    } catch (error) {
      console.warn('A room’s board could not be saved on this device:', error);
      writeError = CANNOT_SAVE;
      saveIn(RETRY_MS);
    }
    if (hadFailed !== (writeError !== null)) onChange();
  }

  return {
    updates: sound.map(({ update }) => update),
    keep(update) {
      unsaved = [...unsaved, update];
      saveIn(WAIT_MS);
    },
    get isKept() {
      return writeError === null;
    },
    get error() {
      return writeError ?? readError;
    },
    async close() {
      await writing;
      await save();
      stopTimer?.();
    },
  };
}
