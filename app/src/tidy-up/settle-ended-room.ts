import { createBoundedReader } from '../../../lib/deletion/bounded-reader.ts';
import { nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import { endSavedRoom, markRoomSelfDestruct } from '../records/saved-rooms.ts';
import { createDeletionMaterials, type DeletionMaterial } from './deletion-material.ts';
import { hasAskedToSelfDestruct } from './end-proof.ts';
import { gatherMaterial } from './gather-material.ts';
import { PATIENCE_SECONDS, type TidyUpPlanNeeds } from './tidy-up-plan.ts';

/** `due`: the room has to go. `unfinished`: no answer yet. */
export type Settled = 'done' | 'due' | 'unfinished';

/**
 * The end of a room came while nobody listened here: whoever keeps it may have had it destroyed before that. Null for one that
 * the person has left, and that may go on without them.
 */
export async function settleEndedRoom(
  needs: TidyUpPlanNeeds,
  { roomId, hadNoKeeper }: SavedRoom,
  endsAt: Seconds | null,
): Promise<Settled> {
  const { records, clock } = needs;
  const relaysOf = (hints: readonly string[]) => needs.relaysOf(roomId, hints);
  const room = hadNoKeeper ? null : gatherMaterial(records, roomId, nowSeconds(clock), relaysOf);
  const settled = room ? await ask(needs, room, endsAt ?? nowSeconds(clock)) : 'done';
  if (settled === 'due') markRoomSelfDestruct(records, roomId);
  const end = endsAt ?? (settled === 'due' ? nowSeconds(clock) : null);
  if (settled !== 'unfinished' && end !== null) endSavedRoom(records, roomId, end);
  return settled;
}

/** The same for one that was forgotten: what was left there is deleted only when everybody does that. */
export async function settleForgottenRoom(needs: TidyUpPlanNeeds, material: DeletionMaterial): Promise<Settled> {
  const { roomId, visits } = material;
  const materials = createDeletionMaterials(needs.records);
  const settled = await ask(needs, material, materials.tried(roomId, nowSeconds(needs.clock)));
  if (settled === 'due') {
    materials.keep({ ...material, destruct: true, endsAt: nowSeconds(needs.clock), triedSince: null });
  } else if (settled === 'done') materials.settled(roomId, visits);
  return settled;
}

async function ask(needs: TidyUpPlanNeeds, room: DeletionMaterial, since: Seconds): Promise<Settled> {
  const { clock, date, signal } = needs;
  const pool = needs.openPool(room);
  try {
    const isToGo = await hasAskedToSelfDestruct(room, createBoundedReader({ pool, clock, signal }));
    if (isToGo !== null) return isToGo ? 'due' : 'done';
    return since + PATIENCE_SECONDS <= date.now() ? 'done' : 'unfinished';
  } finally {
    pool.close();
  }
}
