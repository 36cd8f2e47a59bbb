import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { fromBase64url, toBase64url } from '../../../lib/crypto/bytes.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';

/** Pictures that were loaded, by where they lie. Sealed: who has them on their disk knows these people. */
export interface KeptPictures {
  /** Null for one that is not here, or too old. */
  get(address: string, nowMs: number): Promise<Blob | null>;
  keep(address: string, picture: Blob, expires: number): Promise<void>;
  forget(address: string): Promise<void>;
  clear(): Promise<void>;
}

const MOST_KEPT = 64;
/** The addresses of all, the oldest first. */
const INDEX = 'index';

export function createKeptPictures(records: LargeRecords, lock: Lock): KeptPictures {
  async function readIndex(): Promise<readonly string[]> {
    const index = parseJson((await records.get(INDEX)) ?? '');
    return Array.isArray(index) ? index : [];
  }

  /** `next` gives which of them stay. */
  const change = (next: (index: readonly string[]) => readonly string[], added: readonly [string, string][] = []) =>
    lock('quendle.people-pictures', async () => {
      const before = await readIndex();
      const after = next(before);
      const gone = before.filter((address) => !after.includes(address));
      const removed = gone.map((address): [string, null] => [address, null]);
      await records.write(new Map([...removed, ...added, [INDEX, JSON.stringify(after)]]));
    });

  return {
    async get(address, nowMs) {
      const kept = parseJson((await records.get(address)) ?? '');
      if (!isRecord(kept) || !isWholeNumber(kept.expires) || kept.expires <= nowMs) return null;
      return new Blob([fromBase64url(String(kept.data)) as BlobPart], { type: String(kept.type) });
    },
    async keep(address, picture, expires) {
      const data = toBase64url(new Uint8Array(await picture.arrayBuffer()));
      const text = JSON.stringify({ type: picture.type, expires, data });
      await change(
        (index) => [...index.filter((each) => each !== address), address].slice(-MOST_KEPT),
        [[address, text]],
      );
    },
    forget: (address) => change((index) => index.filter((each) => each !== address)),
    clear: () => change(() => []),
  };
}
