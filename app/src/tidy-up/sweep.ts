/*
 * Works out, for every person store on this device, which rooms need something done, and repeats
 * that work until it is settled. `pending` turns saved rooms and kept deletion material into named
 * tasks, `look` starts those that are neither running nor waiting for a retry, and `start` passes
 * each outcome to the retry schedule. A look happens on creation, on request, after a task that
 * ends in 'due', and otherwise about once a minute. Which task is running or waiting is known by
 * its name alone.
 */
import { nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { SecondHand } from '../../../lib/flow/second-hand.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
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

/**
 * The name is the key in `busy` and in the retry schedule. A self-destruct uses the bare room id,
 * so `runPendingSelfDestructs` can find it by that; the other tasks for a room carry a prefix and
 * so wait separately.
 */
type Task = { readonly name: string; run(): Promise<Settled> };

const AGAIN_MS = 60_000;
const ASK_AGAIN_MS = 3_600_000;
/** For so long relays tell how a room has ended. */
const TOLD_SECONDS = 30 * 24 * 60 * 60;

export type SweepNeeds = Omit<SelfDestructNeeds, 'inTurn'> & {
  readonly seconds: SecondHand;
  /** By which rooms go. */
  readonly date: Pick<SettledDate, 'now'>;
};

export function createSweep({ seconds, date, ...needs }: SweepNeeds): Sweep {
  const { storage, clock } = needs;
  const schedule = createRetrySchedule(clock);
  const busy = new Set<string>();
  /** When it was asked whether rooms over which nobody watches were destroyed. */
  const askedFor = new Map<string, number>();
  const now = () => nowSeconds(clock);
  let lookedAt = 0;
  const inTurn = createTurns();

  const selfDestruct = (room: DestructedRoom): Task => ({
    name: room.roomId,
    run: () => selfDestructRoom({ ...needs, inTurn }, room),
  });

  const askWhether = (person: TidyUpPlanNeeds, room: SavedRoom): Task => ({
    name: `later word on ${room.roomId}`,
    run: () =>
      inTurn(async () => {
        const settled = await settleEndedRoom(person, room, null);
        // Only 'done' starts the hour until the next question. After 'unfinished' the retry
        // schedule sets the wait.
        if (settled === 'done') askedFor.set(room.roomId, clock.steadyMs());
        return settled;
      }),
  });

  /**
   * Its node tells an end once. Whoever ends the room there without an answer may want it destroyed the next time, and says that
   * where the room was before.
   */
  function mayStillBeDestroyed({ roomId, link }: SavedRoom, endedAt: Seconds): boolean {
    const askedAt = askedFor.get(roomId) ?? Number.NEGATIVE_INFINITY;
    // For a room that ended 10 days ago and was asked about 20 minutes ago this is false, and 40
    // minutes later it is true. An end exactly 30 days ago is already too old.
    const isToAsk = endedAt > now() - TOLD_SECONDS && askedAt + ASK_AGAIN_MS <= clock.steadyMs();
    return isToAsk && readLink(link)?.node?.existing !== undefined;
  }

  function forListed(person: TidyUpPlanNeeds, room: SavedRoom): Task | null {
    const { roomId, endsAt, endedAt, destruct, left } = room;
    // A room that is not over needs work only if the person has left it. Once a question about it
    // was settled with 'done', `askedFor` keeps this sweep from asking again before the room is
    // over.
    if (!isRoomOver(room, date.now())) {
      return left && !askedFor.has(roomId) ? askWhether(person, room) : null;
    }
    // The recorded end goes before the planned one, and the present is used when neither is known.
    if (destruct) return selfDestruct({ roomId, endedAt: endedAt ?? endsAt ?? now(), keeper: keeperIn(room) });
    if (endedAt !== undefined) return mayStillBeDestroyed(room, endedAt) ? askWhether(person, room) : null;
    if (endsAt === undefined) return null;
    return { name: `end of ${roomId}`, run: () => inTurn(() => settleEndedRoom(person, room, endsAt)) };
  }

  function forLeft(person: TidyUpPlanNeeds, material: DeletionMaterial): Task | null {
    const { roomId, endsAt, destruct, link } = material;
    if (hasDestructed(material, date.now())) {
      const keeper = link && invitationAuthority(link.invitation);
      return selfDestruct({ roomId, endedAt: endsAt ?? now(), keeper });
    }
    if (isToBeDeleted(material, date.now())) {
      // This is the lock that a plan's `run` holds too, so the two do not delete for the same room
      // at once.
      const finish = () => needs.lockIfFree(tidyUpLock(roomId), () => finishTidyUps(needs, { roomId }));
      return { name: `rest of ${roomId}`, run: async () => (await inTurn(finish)) ?? 'done' };
    }
    // A room that is still saved is handled by `forListed`, and one that destroys itself at a
    // known time becomes due in a later look. For the others, news has to be fetched.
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
    // Has to come before the `look` below, which would otherwise pass over this name as still
    // running.
    busy.delete(name);
    if (settled === 'unfinished') schedule.failed(name);
    else schedule.forget(name);
    if (settled === 'due') look();
  }

  function look(): void {
    lookedAt = clock.steadyMs();
    // `start` adds the name before it first waits, so a second task of the same name in this list,
    // such as one from another person's store, is skipped.
    for (const task of pending()) if (!busy.has(task.name) && schedule.isDue(task.name)) void start(task);
  }

  const stop = seconds.listen(() => clock.steadyMs() >= lookedAt + AGAIN_MS && look());
  look();
  return {
    runPendingSelfDestructs(roomId) {
      if (roomId !== undefined) schedule.forget(roomId);
      look();
      // Checked after `look`, which marks what it starts as busy at once. If the room is not busy
      // here, no self-destruct is running for it, and it is reported as 'due'.
      if (roomId !== undefined && !busy.has(roomId)) needs.progress(roomId, 'due');
    },
    close: stop,
  };
}
