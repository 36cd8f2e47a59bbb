import type { StartEngine } from '../../../lib/device-link/engine.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Lock, LockIfFree } from '../../../lib/flow/lock.ts';
import { loadQmlsEngine, type WholeEngine } from '../../../lib/mls/load-engine.ts';
import { hasCompromisedDevice, lostDeviceRefusal } from '../../../lib/mls/revocation/compromised.ts';
import { createMlsRoomDriver, type MlsRoomDriver } from '../../../lib/mls/rooms/driver.ts';
import { createInvitationSigning } from '../../../lib/mls/rooms/sign-invitation.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { RendezvousVault } from '../../../lib/storage/rendezvous-vault.ts';
import { openRendezvousVault } from '../account/rendezvous-child.ts';
import { createRoomEndpoint, type RoomEndpoint } from './link/endpoint.ts';
import { createOperationForeground, type OperationForeground } from './link/foreground.ts';
import type { WindowCustody } from './window-custody.ts';

/** What a window has for private groups, whichever persona acts in it. It begins with the first use. */
export type WindowGroups = {
  readonly custody: WindowCustody;
  readonly driver: MlsRoomDriver;
  readonly foreground: OperationForeground;
  readonly endpoint: RoomEndpoint;
  readonly children: RendezvousVault;
  readonly engine: () => Promise<WholeEngine>;
  readonly lock: Lock;
  readonly clock: Clock;
  /**
   * The last text of each group that may or may not have been stored, and the id under which it would be: so it does not go out
   * twice when the person sends it again.
   */
  readonly unconfirmed: Map<string, { readonly text: string; readonly id: string }>;
};

type WindowGroupsNeeds = {
  readonly custody: WindowCustody;
  readonly storage: KeyValueStore;
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
  readonly clock: Clock;
  readonly start?: StartEngine;
  readonly engine?: () => Promise<WholeEngine>;
};

export function createWindowGroups(needs: WindowGroupsNeeds): WindowGroups {
  const { custody, storage, lock, lockIfFree, clock, start, engine = loadQmlsEngine } = needs;
  const { coordinator, vault, signal } = custody;
  const now = () => nowSeconds(clock);
  const invitationSigning = createInvitationSigning({ coordinator, signal, now });
  return {
    custody,
    driver: createMlsRoomDriver({
      coordinator,
      vault,
      invitationSigning,
      engine,
      hasCompromisedDevice,
      lostDeviceRefusal,
      lock,
      storage,
      now,
    }),
    foreground: createOperationForeground(),
    endpoint: createRoomEndpoint({ lock, lockIfFree, clock, ...(start && { start }) }),
    children: openRendezvousVault(storage, lock),
    engine,
    lock,
    clock,
    unconfirmed: new Map(),
  };
}
