import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds, type Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { type FoundManifests, parseStashManifest } from '../relays/stash-manifest.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { addToStashJournal, readStashJournal } from './journal.ts';
import type { StoredList } from './sealed-item.ts';

/**
 * A relay that was away when the newest manifest was written still holds an older one. That may name boards which no other relay knows, so
 * this device keeps its list before a newer manifest replaces it.
 */
export type OlderLists = {
  /** Gives the relays that may get the newest manifest now. */
  keep(attempt: Attempt, found: FoundManifests, newest: NostrEvent | null): Promise<readonly string[]>;
};

type OlderListsNeeds = {
  readonly person: string;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  stored(): Pick<StoredList, 'read'>;
};

/** The file servers of a list that has been out of reach for so long have closed down. */
const LOST_AFTER_SECONDS: Seconds = 7 * 24 * 60 * 60;

export function createOlderLists({ person, database, clock, stored }: OlderListsNeeds): OlderLists {
  /** The manifests whose lists this device has, or can read at any time. */
  const known = new Set<string>();

  /** Says whether the manifest may be replaced. */
  async function learn(attempt: Attempt, manifest: NostrEvent): Promise<boolean> {
    try {
      const { list } = await stored().read(attempt, parseStashManifest(manifest));
      if (list) await attempt.step(() => addToStashJournal(database, person, list));
    } catch (error) {
      attempt.signal.throwIfAborted();
      console.warn('boards: an older list of boards cannot be read:', error);
      if (nowSeconds(clock) - manifest.created_at < LOST_AFTER_SECONDS) return false;
    }
    known.add(manifest.id);
    return true;
  }

  return {
    async keep(attempt, { held, sources }, newest) {
      const { observed, pending } = await attempt.step(() => readStashJournal(database, person));
      for (const each of [newest, observed, pending]) if (each) known.add(each.id);
      const unread = new Set<string>();
      for (const manifest of held.values()) {
        const isRead = known.has(manifest.id) || (!unread.has(manifest.id) && (await learn(attempt, manifest)));
        if (!isRead) unread.add(manifest.id);
      }
      return sources.eosed.filter((relay) => !unread.has(held.get(relay)?.id ?? ''));
    },
  };
}
