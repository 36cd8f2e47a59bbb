import { createListeners } from '../../../lib/flow/listeners.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import type { Reader } from './records.ts';

/** Large records of one kind that are read once, so that lists can ask for any of them at once. */
export interface KeptMap<Value> {
  /** Resolves when the records were read. The map is empty before. */
  readonly opened: Promise<void>;
  readonly all: ReadonlyMap<string, Value>;
  /** Writes a record, or forgets it with null. It is on the disk when this resolves. */
  set(name: string, value: Value | null): Promise<void>;
  /** The listener is also told when another window has changed something. */
  onChange(listener: () => void): () => void;
}

export type KeptMapNeeds<Value> = {
  readonly records: LargeRecords;
  readonly read: Reader<Value>;
  /** Prepares values that JSON cannot write by itself. */
  readonly write?: (value: Value) => unknown;
  /** Connects the windows of the program. */
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>;
};

export function createKeptMap<Value>({
  records,
  read,
  write = (value) => value,
  channel,
}: KeptMapNeeds<Value>): KeptMap<Value> {
  const changes = createListeners('kept records');
  let all: ReadonlyMap<string, Value> = new Map();
  let written = 0;

  async function load(): Promise<void> {
    const before = written;
    const kept = await records.all();
    // the records may have been read before this window wrote the last one
    if (written !== before) return load();
    all = new Map(
      [...kept].flatMap(([name, text]) => {
        const value = read(parseJson(text));
        return value === null ? [] : [[name, value]];
      }),
    );
    changes.tell();
  }

  const loadOrWarn = () => load().catch((error) => console.error('Kept records cannot be read:', error));
  channel.addEventListener('message', () => void loadOrWarn());
  return {
    opened: loadOrWarn(),
    get all() {
      return all;
    },
    async set(name, value) {
      await records.write(new Map([[name, value === null ? null : JSON.stringify(write(value))]]));
      written++;
      const next = new Map(all);
      if (value === null) next.delete(name);
      else next.set(name, value);
      all = next;
      channel.postMessage('changed');
      changes.tell();
    },
    onChange: changes.add,
  };
}
