import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { readPersonCredential } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { type BoardList, EMPTY_BOARD_LIST } from './board-list.ts';
import { readSealedList, readStashJournal } from './journal.ts';
import { createOlderLists } from './older-lists.ts';
import { giveBackManifest, type ManifestNeeds, readManifest } from './publish-manifest.ts';
import { createStoredList } from './sealed-item.ts';
import type { StashTransportNeeds } from './servers.ts';
import { type HearOfSilence, type SavedList, syncBoardListThroughRecovery } from './sync.ts';
import { createVault } from './vault.ts';

/** The person's saved list of boards: all that they need to find these again on a new device is their signer. */
export type RecoveryAccess = {
  read(attempt: Attempt): Promise<{
    readonly boards: BoardList;
    /** Null when nothing has ever been saved. */
    readonly manifestId: string | null;
    readonly servers: readonly string[];
  }>;
  /** Adds this to the saved list. Waits two minutes for a relay that does not answer, and goes on without it. */
  sync(attempt: Attempt, list: BoardList, hearOfSilence?: HearOfSilence): Promise<SavedList>;
  /** Says in it what this device is called. */
  saveDeviceLabel(attempt: Attempt, label?: string): Promise<SavedList>;
  /**
   * Gives relays and file servers back what they have lost, and writes what another device has left out. Asks the signer for nothing as
   * long as the list is what this device knows.
   */
  lookAfter(attempt: Attempt): Promise<void>;
  close(): void;
};

/** Its message tells the person what helps. */
export class LostListError extends Error {
  override readonly name = 'LostListError';

  constructor() {
    super(
      'Your file servers no longer hold your board list. Open your boards on a device that has them: it saves the list again within a day.',
    );
  }
}

export type RecoveryNeeds = Omit<ManifestNeeds, 'older'> &
  Omit<StashTransportNeeds, 'signal'> & {
    readonly lock: Lock;
  };

export function createRecoveryAccess(needs: RecoveryNeeds): RecoveryAccess {
  const { person, database, clock, relays, lock, fetch, timeoutMs } = needs;
  const vault = createVault(person);
  const storedAt = (servers: readonly string[]) =>
    createStoredList({ vault, servers, database, clock, fetch, ...(timeoutMs && { timeoutMs }) });
  let stored = storedAt(needs.servers);
  const older = createOlderLists({ person: person.pubkey, database, clock, stored: () => stored });
  const manifests = { person, database, clock, relays, older };

  const readJournal = (attempt: Attempt) => attempt.step(() => readStashJournal(database, person.pubkey));

  const access: RecoveryAccess = {
    async read(attempt) {
      const journal = await readJournal(attempt);
      const { event, doc } = await readManifest(attempt, manifests, journal, 'show');
      if (!event || !doc) return { boards: EMPTY_BOARD_LIST, manifestId: null, servers: [] };
      const { list, servers } = await stored.read(attempt, doc);
      if (!list) throw new LostListError();
      // what is saved next lies beside it
      stored = storedAt(servers);
      return { boards: list, manifestId: event.id, servers };
    },
    sync: (attempt, list, hearOfSilence) =>
      syncBoardListThroughRecovery(attempt, { ...manifests, lock, stored }, list, hearOfSilence),
    async saveDeviceLabel(attempt, label) {
      const { secretKey, pubkey: device } = await attempt.step(() => loadLocalIdentity(database, 'device'));
      wipe(secretKey);
      const approval = await attempt.step(() =>
        readPersonCredential(database, person.pubkey, device, nowSeconds(clock)),
      );
      if (!approval) throw new Error('Approve this device before saving its label');
      const { credential } = approval;
      const own = { device, label: label ?? `Device ${device.slice(0, 8)}`, credential };
      return access.sync(attempt, { v: 1, boards: [], labels: [own] });
    },
    async lookAfter(attempt) {
      const newest = await readManifest(attempt, manifests, await readJournal(attempt), 'show');
      const replaceable = await older.keep(attempt, newest, newest.event);
      const { pending, observed } = await readJournal(attempt);
      const isKnown = !pending && newest.event?.id === observed?.id;
      if (!isKnown) return void (await access.sync(attempt, EMPTY_BOARD_LIST));
      const sealed = await attempt.step(() => readSealedList(database, person.pubkey));
      const isSame = sealed?.entries === newest.doc?.entries;
      if (sealed && isSame) await stored.lookAfter(attempt, sealed);
      await giveBackManifest(attempt, manifests, newest, replaceable);
      if (isSame) return;
      // this device has no sealed copy yet, so the list is read once more, for which the signer is asked
      await access.sync(attempt, EMPTY_BOARD_LIST).catch((error) => {
        console.warn('boards: the saved list is not looked after until tomorrow:', error);
      });
    },
    close: vault.close,
  };
  return access;
}
