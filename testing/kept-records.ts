import type { LargeRecords } from '../lib/storage/large-records.ts';

/** What a device keeps of one kind, also when its program is killed. */
export function createKeptRecords(): Pick<LargeRecords, 'all' | 'write'> {
  const kept = new Map<string, string>();
  return {
    all: async () => new Map(kept),
    async write(changes) {
      for (const [name, text] of changes)
        if (text === null) kept.delete(name);
        else kept.set(name, text);
    },
  };
}
