import { hasExactly, isHexKey, isPositiveInteger, isRecord } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { PersonStore } from '../../records/stores.ts';

/** A file that its server has not deleted yet, and the leave to ask for it again. */
export type FileDeletionEntry = {
  readonly url: string;
  readonly sha256: string;
  /** Signed for this file by the key that had put it there. */
  readonly auth: NostrEvent;
  readonly until: Seconds;
};

const JOURNAL = 'quendle.blob-deletes.v1';
export const MOST_ENTRIES = 2000;
/** Servers may be away for a week. */
export const PERMISSION_SECONDS = 7 * 24 * 60 * 60 + 1;

/** Throws when it is damaged: another version may still be able to read it. Whoever uses an entry checks its signature. */
export function readFileDeletions(store: PersonStore): readonly FileDeletionEntry[] {
  const text = store.get(JOURNAL);
  if (text === null) return [];
  const entries = parseJson(text);
  const isSound = Array.isArray(entries) && entries.length <= MOST_ENTRIES && entries.every(isEntry);
  if (!isSound || JSON.stringify(entries) !== text) {
    throw new Error('Saved file deletions could not be verified; the journal was retained.');
  }
  return entries;
}

/** Nothing that another window adds meanwhile is lost. */
export const changeFileDeletions = (
  { store, lock }: { readonly store: PersonStore; readonly lock: Lock },
  change: (entries: readonly FileDeletionEntry[]) => readonly FileDeletionEntry[],
): Promise<void> =>
  lock('quendle.blob-deletes', async () => {
    const entries = change(readFileDeletions(store));
    if (entries.length > 0) store.set(JOURNAL, JSON.stringify(entries));
    else store.remove(JOURNAL);
  });

const isEntry = (value: unknown): value is FileDeletionEntry =>
  isRecord(value) &&
  hasExactly(value, ['url', 'sha256', 'auth', 'until']) &&
  typeof value.url === 'string' &&
  isHexKey(value.sha256) &&
  readEvent(value.auth) !== null &&
  isPositiveInteger(value.until);
