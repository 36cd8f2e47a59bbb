import {
  type ContextCollections,
  type ContextCollectionsNeeds,
  createContextCollections,
} from '../../../../lib/agent-context/collections.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';

type KeptContextNeeds = ContextCollectionsNeeds & {
  /** Of this identity alone. */
  readonly records: Pick<LargeRecords, 'get' | 'write'>;
  readonly lock: Lock;
};

/** An identity's collections as this device keeps them. */
export type KeptContext = {
  readonly collections: Omit<ContextCollections, 'save'>;
  /** Changes them, and keeps that. What fails has changed nothing, and can be tried again. */
  change<T>(work: () => Promise<T>): Promise<T>;
  /** All of it as a file that only this identity can open. */
  backup(): Promise<string>;
};

const NAME = 'collections';
const ELSEWHERE = 'Context changed in another tab. Close and reopen this panel before continuing.';
const UNSAVED = 'This change could not be saved on this device. Close and reopen context before continuing.';

export async function openKeptContext({ records, lock, ...needs }: KeptContextNeeds): Promise<KeptContext> {
  const collections = createContextCollections(needs);
  let kept = await records.get(NAME);
  if (kept) await collections.restore(kept);

  return {
    collections,
    backup: collections.save,
    change: (work) =>
      lock(`quendle.context.v1.${needs.identity.pubkey}`, async () => {
        if ((await records.get(NAME)) !== kept) throw new Error(ELSEWHERE);
        const result = await work();
        try {
          const text = await collections.save();
          await records.write(new Map([[NAME, text]]));
          kept = text;
        } catch (error) {
          console.warn('A context could not be saved:', error);
          throw new Error(UNSAVED);
        }
        return result;
      }),
  };
}
