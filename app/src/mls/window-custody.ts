import { type StartEngine, startTovrelEngine } from '../../../lib/device-link/engine.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { createPersonaCoordinator } from '../../../lib/mls/custody/coordinator.ts';
import { createInstallationEnrolment, type InstallationEnrolment } from '../../../lib/mls/custody/enrolment.ts';
import { createPersonaConnection } from '../../../lib/mls/custody/persona-connection.ts';
import { createPersonaStore } from '../../../lib/mls/custody/persona-store.ts';
import type { PersonaCoordinator } from '../../../lib/mls/custody/types.ts';
import type { QmlsEngine } from '../../../lib/mls/engine/types.ts';
import { loadQmlsEngine } from '../../../lib/mls/load-engine.ts';
import { createLegacyVault, type LegacyDeviceVault } from '../../../lib/mls/vault/legacy-vault.ts';
import { type CoordinatedVault, createCoordinatedVault } from '../../../lib/mls/vault/vault.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createRevisionSignal, type RevisionSignal } from '../../../lib/storage/rendezvous-vault.ts';

/** What a window has for the keys of private groups, whichever persona acts in it. It begins with the first use. */
export type WindowCustody = {
  readonly enrolment: InstallationEnrolment;
  readonly coordinator: PersonaCoordinator;
  readonly vault: CoordinatedVault;
  /** What an early preview left in this browser. */
  readonly legacy: LegacyDeviceVault;
  /** Another text after each change of what the vault allows, in any window. */
  readonly signal: RevisionSignal;
  /**
   * Ways to witnesses may be opened until `life` ends. They stay open as long as any life has them. `changed` is told when another
   * window changes something.
   */
  open(life: Pick<Life, 'onClose'>, changed: () => void): Promise<void>;
  /** Other windows look anew. */
  tellOthers(): void;
};

type WindowCustodyNeeds = {
  readonly storage: KeyValueStore;
  readonly lock: Lock;
  readonly clock: Clock;
  readonly start?: StartEngine;
  readonly engine?: () => Promise<QmlsEngine>;
};

const CUSTODY_REVISION = 'quendle.mls-coordinated-vault.revision';
const CHANNEL = 'quendle-mls-persona-changed-v1';

export function createWindowCustody(needs: WindowCustodyNeeds): WindowCustody {
  const { storage, lock, clock, start = startTovrelEngine, engine = loadQmlsEngine } = needs;
  const store = createPersonaStore(lock);
  const connection = createPersonaConnection(start, clock);
  const coordinator = createPersonaCoordinator({ store, channels: connection.channels, engine });
  const signal = createRevisionSignal(storage, CUSTODY_REVISION);
  const others = new BroadcastChannel(CHANNEL);
  let paused: Promise<unknown> = Promise.resolve();
  let resumed: Promise<unknown> = Promise.resolve();
  let holders = 0;

  function leave(): Promise<unknown> | undefined {
    holders -= 1;
    if (holders > 0) return undefined;
    coordinator.invalidate();
    paused = connection.pause().catch((error: unknown) => {
      console.warn('Private groups: a way to the witness did not end:', error);
    });
    return paused;
  }

  return {
    coordinator,
    enrolment: createInstallationEnrolment({ store, connection, engine }),
    vault: createCoordinatedVault({ coordinator, now: () => nowSeconds(clock), signal }),
    legacy: createLegacyVault(lock),
    signal,

    async open(life, changed) {
      holders += 1;
      if (holders === 1) resumed = paused.then(() => holders > 0 && connection.resume());
      others.addEventListener('message', changed);
      life.onClose(() => {
        others.removeEventListener('message', changed);
        return leave();
      });
      await resumed;
    },

    tellOthers: () => others.postMessage({ type: 'changed' }),
  };
}
