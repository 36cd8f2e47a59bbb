import type { UpdaterState } from '../../../lib/desktop-bridge.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Next } from '../shell/shell.ts';
import { Unverified } from './update-manifest.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

/** How a copy that replaces itself comes by its next version. */
export type UpdateSource<Copy> = {
  readonly checkEveryMs: number;
  /** Removes what earlier updates left, once the program is open: before that it may itself run from there. */
  tidyUp(): Promise<unknown>;
  /** Null when there is none. `found` is told of one before it is fetched. */
  fetch(found: (version: string) => void): Promise<Copy | null>;
  /** Whether a restart would still lead into it. */
  stands(copy: Copy): Promise<boolean>;
  /** Asked when everything has closed: the person may have taken hours to answer. */
  next(copy: Copy): ReturnType<Next>;
};

export type SelfUpdaterNeeds<Copy> = UpdaterNeeds & { readonly clock: Clock; readonly source: UpdateSource<Copy> };

const FIRST_CHECK_MS = 30_000;

const FAILED: UpdaterState = {
  phase: 'error',
  message: 'Could not check for updates. Quendle will try again.',
};
const UNVERIFIED: UpdaterState = {
  phase: 'error',
  message: 'An update was offered that Quendle could not verify, so it was not installed.',
  unverified: true,
};
const NOT_RESTARTED: UpdaterState = {
  phase: 'error',
  message: 'The update could not restart Quendle. Try again.',
};

/** Looks for an update now and then, fetches it, and restarts into it when the person wants. */
export function createSelfUpdater<Copy extends { readonly version: string }>(needs: SelfUpdaterNeeds<Copy>): Updater {
  const { clock, source, log } = needs;
  let state: UpdaterState = { phase: 'idle' };
  let staged: Copy | null = null;
  let started = false;
  let installing = false;
  let checking = false;
  let stop = () => {};

  function report(next: UpdaterState): void {
    state = next;
    needs.notify(next);
  }

  function schedule(first: number): void {
    stop = clock.later(() => {
      stop = every(clock, source.checkEveryMs, () => void check());
      void check();
    }, first);
  }

  async function check(): Promise<void> {
    if (checking || staged) return;
    checking = true;
    report({ phase: 'checking' });
    try {
      staged = await source.fetch((version) => report({ phase: 'downloading', version }));
      if (staged) stop();
      report(staged ? { phase: 'ready', version: staged.version } : { phase: 'idle' });
    } catch (error) {
      log(error);
      report(error instanceof Unverified ? UNVERIFIED : FAILED);
    } finally {
      checking = false;
    }
  }

  return {
    start() {
      if (started) return false;
      started = true;
      report(state);
      source.tidyUp().catch(log);
      schedule(FIRST_CHECK_MS);
      return true;
    },
    state: () => state,
    async install() {
      const copy = staged;
      if (!copy || installing) return false;
      installing = true;
      try {
        if (await source.stands(copy)) return await needs.relaunch(() => source.next(copy));
        staged = null;
        schedule(0);
      } catch (error) {
        log(error);
        report(NOT_RESTARTED);
      } finally {
        installing = false;
      }
      return false;
    },
  };
}
