/*
 * Keeps a keeper's state and the rekeys not yet published in plain variables. `prepareRekey`
 * changes both together, and while a rekey is owed the status is 'pending', even after `retire`.
 */
import type { NostrEvent } from '../lib/nostr/event.ts';
import type { KeeperState } from '../lib/session/keeper/keeper-state.ts';
import type { LiveKeeperJournal } from '../lib/session/live/live-keeper.ts';

/** The journal of a room, in memory. `lost` is true while nothing of it gets out. */
export function createKeeperJournal(first: KeeperState, relays: readonly string[]) {
  let state = first;
  let isRetired = false;
  const owed: NostrEvent[] = [];
  const journal = {
    lost: false as boolean,
    get status() {
      if (owed.length > 0) return 'pending';
      return isRetired ? 'retired' : 'active';
    },
    relayPolicy: () => relays,
    snapshot: () => state,
    async checkpoint(next: KeeperState) {
      state = next;
    },
    async prepareRekey(rekey: NostrEvent, next: KeeperState) {
      state = next;
      owed.push(rekey);
    },
    async offerPending(publish: (event: NostrEvent) => Promise<unknown>) {
      // While `lost`, nothing is taken and the rekeys stay owed. Otherwise all leave the list
      // before the first wait, so a second call meanwhile does not publish them twice.
      for (const event of journal.lost ? [] : owed.splice(0)) await publish(event);
      return owed.length === 0;
    },
    async retire() {
      isRetired = true;
    },
    close() {},
  } satisfies LiveKeeperJournal & { lost: boolean };
  return journal;
}
