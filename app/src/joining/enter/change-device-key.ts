import { wipe } from '../../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { keepUploadsApart } from '../../files/upload-records.ts';
import { accountOfDeviceKey, changeDeviceKey, noteDeviceAccount, roomDeviceKey } from '../../records/device-records.ts';
import type { PersonStore } from '../../records/stores.ts';
import { createDeletionMaterials } from '../../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../../tidy-up/gather-material.ts';

/**
 * The device's key in the room for this account. Members know a device by its key: with one key for all accounts, they could tell that a
 * guest and an account are one person. What was left under the other keys can still be deleted with them.
 */
export function deviceKeyOf(store: PersonStore, roomId: string, participant: string, now: Seconds): Uint8Array {
  const present = roomDeviceKey(store, roomId, now);
  const before = accountOfDeviceKey(store, roomId);
  if (before === null || before === participant) {
    noteDeviceAccount(store, roomId, participant);
    return present;
  }
  const earlier = gatherMaterial(store, roomId, now, (relays) => relays);
  if (earlier) createDeletionMaterials(store).keep(earlier);
  // before the key changes: the program may end in between
  keepUploadsApart(store, roomId, present);
  wipe(present);
  changeDeviceKey(store, roomId, { from: before, to: participant });
  return roomDeviceKey(store, roomId, now);
}
