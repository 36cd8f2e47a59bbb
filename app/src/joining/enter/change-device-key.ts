import type { Seconds } from '../../../../lib/flow/clock.ts';
import { forgetUploads } from '../../files/upload-records.ts';
import { accountOfDeviceKey, changeDeviceKey } from '../../records/device-records.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { PersonStore } from '../../records/stores.ts';
import { createDeletionMaterials } from '../../tidy-up/deletion-material.ts';
import { gatherMaterial } from '../../tidy-up/gather-material.ts';

/**
 * Members know a device by its key. It has one for each account with which somebody goes into the room, or all could tell that a guest and an
 * account are one person. What was left under the other keys can still be deleted with them.
 */
export function useDeviceKeyOf(store: PersonStore, roomId: string, participant: string, now: Seconds): void {
  const before = accountOfDeviceKey(store, roomId) ?? loadSavedRoom(store, roomId)?.joinedAs;
  if (!before || before === participant) return;
  const earlier = gatherMaterial(store, roomId, now, (relays) => relays);
  if (earlier) createDeletionMaterials(store).keep(earlier);
  forgetUploads(store, roomId);
  changeDeviceKey(store, roomId, before, participant);
}
