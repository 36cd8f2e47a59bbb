/*
 * Looks once a minute at which version the package manager has installed, and offers a restart as
 * soon as it differs from the running one. The first such version ends the regular looks and stays
 * in `ready`; installing is then no more than a relaunch.
 */
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

export type PackageUpdaterNeeds = UpdaterNeeds & {
  readonly clock: Clock;
  readonly currentVersion: string;
  /** The version that the package manager has installed. */
  installedVersion(): Promise<string | null>;
};

const LOOK_EVERY_MS = 60_000;

/** The updater of a copy that the system's package manager upgrades: it offers the restart into the installed version. */
export function createPackageUpdater(needs: PackageUpdaterNeeds): Updater {
  const { clock, notify, relaunch, log } = needs;
  let ready: string | undefined;
  let stop: (() => void) | undefined;
  let installing = false;

  const state = () => (ready === undefined ? { phase: 'idle' as const } : { phase: 'ready' as const, version: ready });

  async function check(): Promise<void> {
    const installed = await needs.installedVersion();
    // `ready` is tested after the wait, so two looks that overlap give one notice. A lower version
    // counts as well as a higher one.
    if (ready !== undefined || installed === null || installed === needs.currentVersion) return;
    ready = installed;
    stop?.();
    notify(state());
  }

  return {
    start() {
      // `stop` stays set after the looks have ended, so a second start is still refused.
      if (stop) return false;
      stop = every(clock, LOOK_EVERY_MS, () => void check());
      void check();
      return true;
    },
    state,
    check: () => void check(),
    async install() {
      if (ready === undefined || installing) return false;
      installing = true;
      try {
        return await relaunch();
      } catch (error) {
        log(error);
        return false;
      } finally {
        // A restart that was refused or failed can be tried again.
        installing = false;
      }
    },
  };
}
