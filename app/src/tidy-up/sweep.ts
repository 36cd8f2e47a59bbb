import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { SecondHand } from '../../../lib/flow/second-hand.ts';
import { invitationAuthority } from '../../../lib/room/invitations/invitation.ts';
import { isRoomOver, listRoomRecords, loadSavedRoom, type SavedRoom } from '../records/saved-room.ts';
import { allPersonStores } from '../records/stores.ts';
import { createDeletionMaterials, type DeletionMaterial, hasDestructed, isToBeDeleted } from './deletion-material.ts';
import { createRetrySchedule } from './retry-schedule.ts';
import {
  type DestructedRoom,
  finishTidyUps,
  keeperIn,
  type SelfDestructNeeds,
  selfDestructRoom,
} from './run-self-destruct.ts';
import { type Settled, settleEndedRoom, settleForgottenRoom } from './settle-ended-room.ts';
import type { SettledDate } from './settled-date.ts';
import { type TidyUpPlanNeeds, tidyUpLock } from './tidy-up-plan.ts';

/** Sees to it that rooms go when their time has come, and that nothing of them is left, however long that takes. */
export interface Sweep {
  /** Begins with what is due. A room that is named does not wait for its next try. */
  runPendingSelfDestructs(roomId?: string): void;
  close(): void;
}

type Task = { readonly name: string; run(): Promise<Settled> };

const AGAIN_MS = 60_000;

export type SweepNeeds = Omit<SelfDestructNeeds, 'inTurn'> & {
  readonly seconds: SecondHand;
  /** By which rooms go. */
  readonly date: Pick<SettledDate, 'now'>;
};

export function createSweep({ seconds, date, ...needs }: SweepNeeds): Sweep {
  const { storage, clock } = needs;
  const schedule = createRetrySchedule(clock);
  const busy = new Set<string>();
  const askedFor = new Set<string>();
  const now = () => nowSeconds(clock);
  let lookedAt = 0;
  let lastTurn: Promise<unknown> = Promise.resolve();

  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = lastTurn.then(work);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  const selfDestruct = (room: DestructedRoom): Task => ({
    name: room.roomId,
    run: () => selfDestructRoom({ ...needs, inTurn }, room),
  });

  /** Nobody watches over it: whether it was destroyed meanwhile is asked once. */
  async function settleLeft(person: TidyUpPlanNeeds, room: SavedRoom): Promise<Settled> {
    const settled = await settleEndedRoom(person, room, null);
    if (settled === 'done') askedFor.add(room.roomId);
    return settled;
  }

  function forListed(person: TidyUpPlanNeeds, room: SavedRoom): Task | null {
    const { roomId, endsAt, endedAt, destruct, left } = room;
    if (!isRoomOver(room, date.now())) {
      const isAsked = !left || askedFor.has(roomId);
      return isAsked ? null : { name: `left ${roomId}`, run: () => inTurn(() => settleLeft(person, room)) };
    }
    if (destruct) return selfDestruct({ roomId, endedAt: endedAt ?? endsAt ?? now(), keeper: keeperIn(room) });
    if (endsAt === undefined || endedAt !== undefined) return null;
    return { name: `end of ${roomId}`, run: () => inTurn(() => settleEndedRoom(person, room, endsAt)) };
  }

  function forLeft(person: TidyUpPlanNeeds, material: DeletionMaterial): Task | null {
    const { roomId, endsAt, destruct, link } = material;
    if (hasDestructed(material, date.now())) {
      const keeper = link && invitationAuthority(link.invitation);
      return selfDestruct({ roomId, endedAt: endsAt ?? now(), keeper });
    }
    if (isToBeDeleted(material, date.now())) {
      const finish = () => needs.lockIfFree(tidyUpLock(roomId), () => finishTidyUps(needs, { roomId }));
      return { name: `rest of ${roomId}`, run: async () => (await inTurn(finish)) ?? 'done' };
    }
    const hearsOfEnd = loadSavedRoom(person.records, roomId) !== null || (destruct && endsAt !== null);
    return hearsOfEnd
      ? null
      : { name: `news of ${roomId}`, run: () => inTurn(() => settleForgottenRoom(person, material)) };
  }

  /** For everybody who uses this device: whoever acts here next may come in weeks. */
  function pending(): readonly Task[] {
    return [...allPersonStores(storage)].flatMap(([account, records]) => {
      const person = needs.planNeeds(account);
      const listed = listRoomRecords(records).map((room) => forListed(person, room));
      const left = createDeletionMaterials(records)
        .all()
        .map((material) => forLeft(person, material));
      return [...listed, ...left].filter((task) => task !== null);
    });
  }

  async function start({ name, run }: Task): Promise<void> {
    busy.add(name);
    const settled = await run().catch((error): Settled => {
      console.warn('What is left of a room could not all be deleted:', error);
      return 'unfinished';
    });
    busy.delete(name);
    if (settled === 'unfinished') schedule.failed(name);
    else schedule.forget(name);
    if (settled === 'due') look();
  }

  function look(): void {
    lookedAt = clock.steadyMs();
    for (const task of pending()) if (!busy.has(task.name) && schedule.isDue(task.name)) void start(task);
  }

  const stop = seconds.listen(() => clock.steadyMs() >= lookedAt + AGAIN_MS && look());
  look();
  return {
    runPendingSelfDestructs(roomId) {
      if (roomId !== undefined) schedule.forget(roomId);
      look();
      if (roomId !== undefined && !busy.has(roomId)) needs.progress(roomId, 'due');
    },
    close: stop,
  };
}
