import { isRecord } from '../../../../lib/check.ts';
import type { Lock, LockIfFree } from '../../../../lib/flow/lock.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';

/** What is being written to somebody. */
export type Draft = {
  readonly text: string;
  /** What has left the field and is not sealed yet, by the ids of the messages. */
  readonly waiting: ReadonlyMap<string, string>;
};

/** What an account has written to people and not sent, sealed on this device. Several tabs may write there. */
export interface KeptDrafts {
  /** By person. What another tab still waits with is left out. */
  read(): Promise<ReadonlyMap<string, Draft>>;
  /** Takes the place of what this tab has kept for them, and of no text that another one has written since. */
  keep(peer: string, draft: Draft): void;
  /** The disk has not taken something that was written. It is tried again with the next change. */
  readonly mayBeLost: boolean;
  /** Resolves when the disk has everything that it takes. */
  settled(): Promise<void>;
  /** The same, and leaves what still waits to others. */
  close(): Promise<void>;
}

export type KeptDraftsNeeds = {
  readonly account: string;
  readonly records: LargeRecords;
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
};

/** A message that waits in this tab, or that it has found left. */
type Own = { readonly peer: string; release(): void };

export function createKeptDrafts({ account, records, lock, lockIfFree }: KeptDraftsNeeds): KeptDrafts {
  const changes = new Map<string, Draft>();
  const refused = new Map<string, Draft>();
  /** The texts as this tab last read or wrote them. */
  const known = new Map<string, string>();
  const own = new Map<string, Own>();
  let writing: Promise<void> | null = null;

  const alone = <T>(work: () => Promise<T>) => lock(`quendle.message-drafts.${account}`, work);
  const lockOf = (id: string) => `quendle.message-draft.${id}`;

  /** As long as this tab lives, no other one takes the message for left. */
  const claim = (peer: string, id: string): Promise<unknown> =>
    new Promise((resolve) => {
      const hold = () =>
        new Promise<void>((release) => {
          own.set(id, { peer, release });
          resolve(true);
        });
      // not held when another tab sends the very same
      lockIfFree(lockOf(id), hold).then(resolve, resolve);
    });

  async function write(peer: string, draft: Draft): Promise<void> {
    const before = readDraft(await records.get(peer).catch(() => null));
    for (const id of draft.waiting.keys()) if (!own.has(id)) await claim(peer, id);
    const isOthers = before.text !== '' && before.text !== known.get(peer);
    const text = isOthers ? before.text : draft.text;
    const waiting = new Map([...[...before.waiting].filter(([id]) => !own.has(id)), ...draft.waiting]);
    const isEmpty = text === '' && waiting.size === 0;
    await records.write(new Map([[peer, isEmpty ? null : JSON.stringify({ text, waiting: [...waiting] })]]));
    if (!isOthers) known.set(peer, text);
    for (const [id, each] of own) if (each.peer === peer && !draft.waiting.has(id)) letGo(id, each);
  }

  function letGo(id: string, { release }: Own): void {
    own.delete(id);
    release();
  }

  /** People type faster than a disk writes: it gets what stands there when it is ready. */
  async function writeAll(): Promise<void> {
    for (let [next] = changes; next; [next] = changes) {
      const [peer, draft] = next;
      changes.delete(peer);
      try {
        await alone(() => write(peer, draft));
        refused.delete(peer);
      } catch (error) {
        console.warn('A message draft could not be kept:', error);
        refused.set(peer, draft);
      }
    }
    writing = null;
  }

  const settled = () => writing ?? Promise.resolve();

  return {
    read: () =>
      alone(async () => {
        const drafts = new Map<string, Draft>();
        for (const [peer, kept] of await records.all()) {
          const { text, waiting } = readDraft(kept);
          known.set(peer, text);
          const left = new Map<string, string>();
          for (const [id, words] of waiting) {
            if (!(await lockIfFree(lockOf(id), async () => true))) continue;
            own.set(id, { peer, release() {} });
            left.set(id, words);
          }
          drafts.set(peer, { text, waiting: left });
        }
        return drafts;
      }),
    keep(peer, draft) {
      for (const [each, before] of refused) if (!changes.has(each)) changes.set(each, before);
      changes.set(peer, draft);
      writing ??= writeAll();
    },
    get mayBeLost() {
      return [...refused.values()].some(({ text, waiting }) => text !== '' || waiting.size > 0);
    },
    settled,
    async close() {
      await settled();
      for (const [id, each] of own) letGo(id, each);
    },
  };
}

function readDraft(kept: string | null): Draft {
  const draft = parseJson(kept ?? '');
  const { text, waiting } = isRecord(draft) ? draft : {};
  const entries = (Array.isArray(waiting) ? waiting : []).filter(
    (entry): entry is [string, string] => Array.isArray(entry) && entry.every((part) => typeof part === 'string'),
  );
  return { text: typeof text === 'string' ? text : '', waiting: new Map(entries) };
}
