import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../lib/crypto/hash.ts';
import { nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { LockIfFree } from '../../../lib/flow/lock.ts';
import { invitationOf } from '../../../lib/home-node/any-link.ts';
import { invitationAuthority } from '../../../lib/room/invitations/invitation.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { scrubStoredValues } from '../../../lib/storage/scrub-values.ts';
import { lastDeviceKey } from '../records/device-records.ts';
import { unfinishedRooms } from '../records/forgotten-rooms.ts';
import { unlessSealed } from '../records/records.ts';
import { loadSavedRoom, roomHolders, type SavedRoom } from '../records/saved-room.ts';
import { endSavedRoom, markRoomSelfDestruct } from '../records/saved-rooms.ts';
import { allPersonStores, type DeviceStore, type PersonStore, partsOf } from '../records/stores.ts';
import { createDeletionMaterials } from './deletion-material.ts';
import { noteSelfDestructed } from './recent-self-destructs.ts';
import type { Settled } from './settle-ended-room.ts';
import { type TidyUpPlanNeeds, tidyUpLock, tidyUpPlanFromMaterial } from './tidy-up-plan.ts';

export type SelfDestructNeeds = Pick<TidyUpPlanNeeds, 'clock' | 'tabs' | 'leave'> & {
  /** Of everybody who uses this device. */
  readonly storage: KeyValueStore;
  readonly store: DeviceStore;
  readonly lockIfFree: LockIfFree;
  /** For an account with records of its own, or null for what all share. */
  planNeeds(account: string | null): TidyUpPlanNeeds;
  /** One after the other: relays have little patience. */
  inTurn<T>(work: () => Promise<T>): Promise<T>;
  /** How far it is, for whoever had the room open. */
  progress(roomId: string, at: DestructStage): void;
  /** Nobody waits for these relays any more, on which something may still lie. */
  gaveUp(relays: readonly string[]): void;
};

export type DestructedRoom = {
  readonly roomId: string;
  readonly endedAt: Seconds;
  /** By whose word it goes. Whoever has ever been in a room can write a link to it that names another one. */
  readonly keeper: string | null;
};

/**
 * `due`: its time has come, if the date stays so. `erased`: nobody can read the room here any more. `gone`: nothing of it is left,
 * here and elsewhere.
 */
export type DestructStage = 'due' | 'erasing' | 'erased' | 'unfinished' | 'gone';

/**
 * What must outlive a room: the tombstones by which other devices hear that it is gone, what is not yet deleted elsewhere, what
 * is not yet removed here, and the codes that lead to it until they are retired.
 */
const SPARED =
  /^quendle\.(bookmarks|deletion-material\.v1|forgotten-room\.v1|archive-streams\.v1|meeting-code-retire\.v1)/;

/**
 * Removes a room that has destroyed itself, for everybody who uses this device. First goes what can be read here, whether or not
 * any relay answers, then what they have left on relays and file servers, and the keys for that last.
 */
export async function selfDestructRoom(needs: SelfDestructNeeds, room: DestructedRoom): Promise<Settled> {
  const { roomId } = room;
  const outcome = await needs.lockIfFree(tidyUpLock(roomId), async () => {
    needs.progress(roomId, 'erasing');
    await Promise.all([needs.tabs.leaveOthers(roomId), needs.leave(roomId)]);
    const isErased = await eraseRoom(needs, room);
    const deleted = await needs.inTurn(() => finishTidyUps(needs, room));
    if (!isErased || deleted !== 'done') {
      needs.progress(roomId, 'unfinished');
      return 'unfinished';
    }
    scrub(needs, roomId);
    needs.progress(roomId, 'gone');
    return 'done';
  });
  // another window is at it, and says so
  return outcome ?? 'done';
}

async function eraseRoom(needs: SelfDestructNeeds, { roomId, endedAt, keeper }: DestructedRoom): Promise<boolean> {
  const people = [...allPersonStores(needs.storage)];
  // a program that ended in the middle has only taken it off somebody's list
  const isBeingForgotten = (records: PersonStore) => unfinishedRooms(records).includes(roomId);
  const isMeant = (records: PersonStore) => {
    const saved = loadSavedRoom(records, roomId);
    if (!saved) return isBeingForgotten(records);
    return keeperIn(saved) === keeper && (saved.destruct || !saved.hadNoKeeper);
  };
  const holders = people.filter(([, records]) => isMeant(records));
  const name = nameOfEnd(people, roomId);
  /** Twice, since the program may end before the room is gone, and a full disk takes it only afterwards. */
  function tell(): void {
    try {
      if (holders.length > 0) noteSelfDestructed(needs.store, nowSeconds(needs.clock), name);
    } catch (error) {
      console.warn('That a room has destroyed itself could not be saved:', error);
    }
  }
  tell();
  for (const [, records] of holders) {
    try {
      // whoever has not heard of the end deletes what they left there, too
      markRoomSelfDestruct(records, roomId);
      endSavedRoom(records, roomId, endedAt);
    } catch (error) {
      // the disk may be full, and nothing stays readable for that
      console.warn('The end of a room could not be saved:', error);
    }
  }
  for (const [account] of holders) await needs.planNeeds(account).forgetRoomData(roomId);
  const isErased = !people.some(([, records]) => isBeingForgotten(records));
  tell();
  if (isErased) needs.progress(roomId, 'erased');
  return isErased;
}

/**
 * The same at each try, so that people read of it once. It is made from keys that go with the room: afterwards nobody can tell
 * which one it was.
 */
function nameOfEnd(people: readonly (readonly [string | null, PersonStore])[], roomId: string): string {
  const keys = people.flatMap(([, records]) =>
    unlessSealed(() => {
      const kept = createDeletionMaterials(records).of(roomId)?.visits ?? [];
      return [lastDeviceKey(records, roomId), ...kept.map(({ deviceSk }) => deviceSk)];
    }, []),
  );
  const [first] = keys.flatMap((key) => (key ? toHex(key) : [])).sort();
  return toHex(first ? sha256(first) : randomBytes(16));
}

export function keeperIn({ link }: Pick<SavedRoom, 'link'>): string | null {
  const invitation = invitationOf(link);
  return invitation && invitationAuthority(invitation);
}

/** Goes on deleting what people who use this device have left there. */
export async function finishTidyUps(
  { storage, planNeeds, gaveUp }: Pick<SelfDestructNeeds, 'storage' | 'planNeeds' | 'gaveUp'>,
  { roomId, endedAt }: Pick<DestructedRoom, 'roomId'> & Partial<DestructedRoom>,
): Promise<Settled> {
  let settled: Settled = 'done';
  for (const account of allPersonStores(storage).keys()) {
    try {
      const result = await tidyUpPlanFromMaterial(planNeeds(account), roomId, endedAt)?.run();
      if (result?.localRetained) settled = 'unfinished';
      // of what no relay could tell, only the last try makes an end
      else if (result) gaveUp(result.remaining.flatMap(({ relay, count }) => (count === null ? relay : [])));
    } catch (error) {
      // the person may allow no public relays now
      console.warn('What was left in a room could not be deleted yet:', error);
      settled = 'unfinished';
    }
  }
  return settled;
}

function scrub({ storage }: SelfDestructNeeds, roomId: string): void {
  if (roomHolders(storage).has(roomId)) return;
  const left = scrubStoredValues(storage, [roomId], (key) => SPARED.test(partsOf(key).name));
  if (left.length > 0) console.warn(`${left.length} stored records still name a room that destroyed itself:`, left);
}
