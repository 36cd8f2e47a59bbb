import type { Lock } from '../../flow/lock.ts';
import type { PersonaCoordinator } from '../custody/types.ts';
import { pending } from '../custody/witnessed-coordinator.ts';
import type { MlsRoomDriver } from '../rooms/driver.ts';
import { mustHold } from '../rooms/room-error.ts';
import { readMlsRoom } from '../rooms/room-list.ts';
import type { DriverOutcome, RoomCustody } from '../rooms/types.ts';
import { standaloneRevocationId } from './bindings.ts';
import { storageRequestLock } from './outbox.ts';
import { inPersonTurn } from './person-turn.ts';
import { prepareStorageRequest } from './prepare-storage-request.ts';
import { type Asker, type StorageTarget, selectStorageRevocationTarget } from './storage-binding.ts';
import type { Rebind } from './storage-requests.ts';

/** Requests that a lost device be taken off a home server, for groups that have admins and no keeper. */
interface StorageRevocations {
  /** Notes the request, and gives its name. */
  prepareAdminStorageRevocation(
    custody: RoomCustody,
    session: string,
    target: StorageTarget,
    rebind?: Rebind,
  ): Promise<DriverOutcome<{ readonly operation: string }>>;
  /** Sends a request that was prepared. `send` stops once `isLive` ends: with the person's turn, or with the place of either device. */
  withAdminStorageSend<T>(
    custody: RoomCustody,
    session: string,
    operation: string,
    target: StorageTarget,
    send: (isLive: () => boolean) => Promise<T>,
  ): Promise<DriverOutcome<T>>;
}

type StorageRevocationNeeds = {
  readonly coordinator: PersonaCoordinator;
  readonly rooms: Pick<MlsRoomDriver, 'read'>;
  readonly lock: Lock;
  /** Whole seconds. */
  readonly now: () => number;
};

export function createStorageRevocations(needs: StorageRevocationNeeds): StorageRevocations {
  const { coordinator, rooms, lock, now } = needs;

  /** The request as the group stands now. Throws the sentence that is shown when the target cannot be chosen. */
  async function find(custody: RoomCustody, session: string, target: StorageTarget) {
    const room = await rooms.read(custody, session);
    if (room.state !== 'active') return room;
    const { members, phase } = room.value;
    const { persona } = custody.vault;
    return inPersonTurn(coordinator, custody, async (turn) => {
      const { profile, keeper, binding } = await readMlsRoom(turn, session);
      mustHold(phase.type === 'Active' && profile === 'InvitationAdmins2' && !keeper, 'wrong-profile');
      mustHold(
        members.some(({ leafId }) => leafId === target.leaf),
        'not-current-member',
      );
      const asker: Asker = { persona, device: binding.device };
      const lost = selectStorageRevocationTarget(asker, members, target, now());
      return {
        asker,
        members,
        lost,
        operation: standaloneRevocationId(persona, target.expectedStorageKeeper, lost.device),
      };
    });
  }

  return {
    async prepareAdminStorageRevocation(custody, session, target, rebind) {
      const found = await find(custody, session, target);
      if (found.state !== 'active') return found;
      const { asker, members, operation } = found.value;
      // a window that sends the request holds this lock: the way may not change meanwhile
      return lock(storageRequestLock(asker.persona, operation), () =>
        inPersonTurn(coordinator, custody, async (turn) => ({
          operation: await prepareStorageRequest(turn, asker, { session, members }, target, now(), rebind),
        })),
      );
    },

    async withAdminStorageSend(custody, session, operation, target, send) {
      const found = await find(custody, session, target);
      if (found.state !== 'active') return found;
      const { lost, members } = found.value;
      if (found.value.operation !== operation) return { state: 'refused', reason: 'stale-device' };
      const until = Math.min(...[lost, ...members.filter(({ own }) => own)].map((each) => each.bindingExpiresAt));
      const isLive = () => custody.current() && custody.vault.current() && now() < until;
      return isLive() ? { state: 'active', value: await send(isLive) } : pending('stale').state;
    },
  };
}
