import { isRecord } from '../../../../lib/check.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';

/** What is being written to somebody. */
export type Draft = {
  readonly text: string;
  /** What has left the field and is not sealed yet, by the ids of the messages. */
  readonly waiting: ReadonlyMap<string, string>;
};

/** What an account has written to people and not sent, sealed on this device. */
export interface KeptDrafts {
  /** By person. */
  read(): Promise<ReadonlyMap<string, Draft>>;
  keep(peer: string, draft: Draft): void;
  /** Resolves when the disk has everything that it takes. */
  settled(): Promise<void>;
}

export function createKeptDrafts(records: LargeRecords): KeptDrafts {
  const changes = new Map<string, string | null>();
  let writing: Promise<void> | null = null;

  /** People type faster than a disk writes: it gets what stands there when it is ready. */
  async function writeAll(): Promise<void> {
    while (changes.size > 0) {
      const latest = new Map(changes);
      changes.clear();
      await records.write(latest).catch((error) => console.warn('A message draft could not be kept:', error));
    }
    writing = null;
  }

  return {
    async read() {
      const kept = await records.all();
      return new Map(Array.from(kept, ([peer, text]) => [peer, readDraft(text)]));
    },
    keep(peer, { text, waiting }) {
      const isEmpty = text === '' && waiting.size === 0;
      changes.set(peer, isEmpty ? null : JSON.stringify({ text, waiting: [...waiting] }));
      writing ??= writeAll();
    },
    settled: () => writing ?? Promise.resolve(),
  };
}

function readDraft(kept: string): Draft {
  const draft = parseJson(kept);
  const { text, waiting } = isRecord(draft) ? draft : {};
  const entries = (Array.isArray(waiting) ? waiting : []).filter(
    (entry): entry is [string, string] => Array.isArray(entry) && entry.every((part) => typeof part === 'string'),
  );
  return { text: typeof text === 'string' ? text : '', waiting: new Map(entries) };
}
