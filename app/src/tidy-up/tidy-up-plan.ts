import { createBoundedReader } from '../../../lib/deletion/bounded-reader.ts';
import { createDeletionWriter } from '../../../lib/deletion/deletion-writer.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { deleteUploadedFiles } from '../files/deleting/delete-files.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import type { PersonStore } from '../records/stores.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { deletionAtNode, nodeToTidy } from './at-node.ts';
import {
  createDeletionMaterials,
  type DeletionMaterial,
  hasDestructed,
  isToBeDeleted,
  type RoomVisit,
} from './deletion-material.ts';
import { repeatEnd } from './end-proof.ts';
import { gatherMaterial } from './gather-material.ts';
import type { RoomTabs } from './room-tabs.ts';
import { type TidyUpAccount, type TidyUpResult, type TidyUpRun, tidyUpRoom } from './run-tidy-up.ts';
import type { SettledDate } from './settled-date.ts';
import type { StepOptions } from './tidy-up-steps.ts';

/** How everything that a member has left in a room is deleted, from all places where it lies. */
export type TidyUpPlan = {
  /** The person is not in the room any more. */
  readonly hasLeft?: boolean;
  /** The steps of the plan. */
  readonly steps: Omit<StepOptions, 'end'>;
  run(more?: Pick<TidyUpRun, 'endRoom' | 'progress'>): Promise<TidyUpResult>;
};

export type TidyUpPlanNeeds = {
  /** The records of the person who has been in the room. */
  readonly records: PersonStore;
  readonly clock: Clock;
  /** The clock by which rooms end and patience does. */
  readonly date: Pick<SettledDate, 'now'>;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  /** Nothing more is asked for once it aborts. */
  readonly signal: AbortSignal;
  readonly tabs: Pick<RoomTabs, 'leaveOthers'>;
  /** The relays on which the room meets. The hints are those of its link. */
  relaysOf(roomId: string, hints: readonly string[]): readonly string[];
  /**
   * Resolves when public relays may hear of the room. Rejects as long as it goes over a relay of a person's own, who has to
   * withdraw that route first.
   */
  makePublic(roomId: string): Promise<void>;
  /** Resolves when what was said in the room has reached its relays, or is given up. */
  settled(roomId: string): Promise<void>;
  /** Connects with the relays of the room, its node, and the relays of the person. */
  openPool(
    room: Pick<DeletionMaterial, 'roomId' | 'relays' | 'visits'>,
    node?: NodeRoomDescriptor | null,
  ): Pick<PoolView, 'query' | 'publishQuietly' | 'close'>;
  /** Null when the room does not follow an account. */
  accountIn(room: DeletionMaterial): TidyUpAccount | null;
  /** Ends the room in this window. */
  leave(roomId: string): Promise<void>;
  /** Removes what can be read of it here, and takes it out of the person's list. Never rejects. */
  forgetRoomData(roomId: string): Promise<void>;
};

/** Relays and servers that were silent for so long hold up nothing any more. */
export const PATIENCE_SECONDS = 30 * 24 * 60 * 60;

/**
 * The plan for a room in which the person is, or was and still has it in their list. Null when this device has left nothing
 * there.
 */
export function tidyUpPlanFromSavedRoom(needs: TidyUpPlanNeeds, roomId: string): TidyUpPlan | null {
  const { records, clock, tabs, leave, forgetRoomData } = needs;
  const relaysOf = (hints: readonly string[]) => needs.relaysOf(roomId, hints);
  const materials = createDeletionMaterials(records);
  const gather = () => gatherMaterial(records, roomId, nowSeconds(clock), relaysOf);
  const found = gather();
  if (!found) return null;

  /** What was still on its way when the question opened, such as a file, may have arrived since. */
  function unwanted(before: DeletionMaterial): DeletionMaterial {
    const all = materials.joined(gather() ?? before);
    return { ...all, visits: all.visits.map((visit) => ({ ...visit, isUnwanted: true })) };
  }

  const room = loadSavedRoom(records, roomId);
  let material = unwanted(found);
  let isKept = true;
  // the links that it had on relays need an answer from them, and those may be gone for good: they wait for the room's end
  const hasMoved = readLink(room?.link ?? '')?.node != null;
  const plan = () =>
    planOf(needs, hasMoved ? { ...material, link: null } : material, {
      isOver: false,
      // it goes when it was not used for a month
      isKeyLost: found.visits.length === 0 && (room?.left || room?.joinedAt !== undefined),
      visits: () => material.visits,
      leaveOtherTabs: () => tabs.leaveOthers(roomId),
      leaveHere: () => leave(roomId),
      async eraseReadable() {
        material = unwanted(material);
        const forgetting = forgetRoomData(roomId);
        // from now on the plan is finished without the person. It is not kept before the room is off their list: a member who
        // was still in the room after a program that ended here would lose what they write next
        isKept = keep();
        await forgetting;
      },
    });

  /** A full disk may take nothing. Then everything that can be deleted now still is. */
  function keep(): boolean {
    try {
      materials.keep(material);
      return true;
    } catch (error) {
      console.warn('What deletes a room elsewhere could not be kept:', error);
      return false;
    }
  }

  return {
    hasLeft: room?.left === true,
    steps: plan().steps,
    run: (more) =>
      needs.lock(tidyUpLock(roomId), async () => {
        material = unwanted(material);
        const result = await plan().run(more);
        // the person must not read that the rest can be finished later when it cannot
        if (result.localRetained && !isKept) materials.keep(material);
        return result;
      }),
  };
}

/** The lock that is held while this device deletes what was left in the room. */
export const tidyUpLock = (roomId: string): string => `quendle.self-destruct.${roomId}`;

/**
 * Goes on with a room that was left, from what was kept for that. Null when nothing there is to be deleted. `endedAt` is given
 * when the room is known to have destroyed itself.
 */
export function tidyUpPlanFromMaterial(needs: TidyUpPlanNeeds, roomId: string, endedAt = 0): TidyUpPlan | null {
  const now = Math.max(endedAt, needs.date.now());
  const kept = createDeletionMaterials(needs.records).of(roomId);
  if (!kept || !isToBeDeleted(kept, now)) return null;
  const hasEnded = hasDestructed(kept, now);
  // a member who has come back since keeps their place in the room, and the link that they gave to others
  const isBack = !hasEnded && loadSavedRoom(needs.records, roomId) !== null;
  const visits = kept.visits.filter(({ isUnwanted }) => hasEnded || isUnwanted);
  const material = { ...kept, visits, ...(isBack && { link: null, secret: null }) };
  const nothing = async () => {};
  return planOf(needs, material, {
    isOver: true,
    visits: () => visits,
    leaveOtherTabs: async () => true,
    leaveHere: nothing,
    eraseReadable: nothing,
  });
}

type Leaving = Pick<TidyUpRun, 'isOver' | 'isKeyLost' | 'leaveOtherTabs' | 'leaveHere' | 'eraseReadable'> & {
  /** The visits to the room. Once all people here have left it, they have all that was shared. */
  visits(): readonly RoomVisit[];
};

function planOf(needs: TidyUpPlanNeeds, material: DeletionMaterial, leaving: Leaving): TidyUpPlan {
  const { clock, signal } = needs;
  const { roomId, relays, epochs, link } = material;
  const inviter = link?.inviterSk
    ? { sk: link.inviterSk, invitationId: deriveInvitationId(link.invitation) }
    : undefined;
  const account = needs.accountIn(material) ?? undefined;
  const now = () => nowSeconds(clock);

  return {
    steps: { creator: inviter !== undefined, account: account !== undefined, files: true },
    async run(more) {
      await needs.makePublic(roomId);
      const materials = createDeletionMaterials(needs.records);
      const node = more?.endRoom ? null : nodeToTidy(material, now());
      const pool = needs.openPool(material, node);
      const reader = createBoundedReader({ pool, clock, signal });
      try {
        if (link?.inviterSk && hasDestructed(material, now())) {
          const { invitation, inviterSk } = link;
          await repeatEnd(material, { invitation, inviterSk }, { reader, pool, now: now() });
        }
        return await tidyUpRoom({
          ...leaving,
          inviter,
          account,
          now,
          roomRelays: node ? [...relays, node.relay] : relays,
          makeDeletion: node ? deletionAtNode(node) : undefined,
          streams: epochs,
          deviceKeys: leaving.visits().map(({ deviceSk }) => deviceSk),
          settled: () => needs.settled(roomId),
          reader,
          writer: createDeletionWriter({ pool, clock, signal }),
          deleteFiles: (events) => deleteUploadedFiles({ ...needs, store: needs.records }, leaving.visits(), events),
          clearKeys: async () => materials.settled(roomId, leaving.visits()),
          isLastTry: materials.tried(roomId, now()) + PATIENCE_SECONDS <= needs.date.now(),
          ...more,
        });
      } finally {
        pool.close();
      }
    },
  };
}
