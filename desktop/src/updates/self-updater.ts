import type { UpdaterState } from '../../../lib/desktop-bridge.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Next } from '../shell/shell.ts';
import { Unverified } from './update-manifest.ts';
import type { Updater, UpdaterNeeds } from './updater.ts';

type Versioned = { readonly version: string };

/** How a copy that replaces itself comes by its next version. */
export type UpdateSource<Offer, Copy> = {
  readonly checkEveryMs: number;
  /** Removes what earlier updates left, once the program is open: before that it may itself run from there. */
  tidyUp(): Promise<unknown>;
  /** Null when nothing newer is offered. */
  find(): Promise<Offer | null>;
  fetch(offer: Offer): Promise<Copy>;
  /** Whether a restart would still lead into it. */
  stands(copy: Copy): Promise<boolean>;
  remove(copy: Copy): Promise<unknown>;
  /** Gives what starts the update. Asked when all windows have closed. */
  next(copy: Copy): ReturnType<Next>;
};

export type SelfUpdaterNeeds<Offer, Copy> = UpdaterNeeds & {
  readonly clock: Clock;
  readonly source: UpdateSource<Offer, Copy>;
};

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

/**
 * Looks for an update now and then, fetches it, and restarts into it when the person wants. It goes on looking while one is
 * ready: that one may turn out to be bad, and be replaced or withdrawn.
 */
export function createSelfUpdater<Offer extends Versioned, Copy extends Versioned>(
  needs: SelfUpdaterNeeds<Offer, Copy>,
): Updater {
  const { clock, source, log } = needs;
  let state: UpdaterState = { phase: 'idle' };
  let staged: Copy | null = null;
  let started = false;
  let installing = false;
  let checking = false;
  /** The next program is being started, maybe from the copy that is ready. */
  let leaving = false;

  function report(next: UpdaterState): void {
    state = next;
    needs.notify(next);
  }

  /** An update that is ready stays on offer until a better one is ready. */
  function progress(next: UpdaterState): void {
    if (!staged) report(next);
  }

  async function check(): Promise<void> {
    if (checking || leaving) return;
    checking = true;
    try {
      if (staged && !(await source.stands(staged))) staged = null;
      progress({ phase: 'checking' });
      const offer = await source.find();
      if (offer && offer.version === staged?.version) return;
      if (offer) progress({ phase: 'downloading', version: offer.version });
      const latest = offer && (await source.fetch(offer));
      if (leaving) return;
      const before = staged;
      staged = latest;
      report(latest ? { phase: 'ready', version: latest.version } : { phase: 'idle' });
      if (before) await source.remove(before).catch(log);
    } catch (error) {
      log(error);
      progress(error instanceof Unverified ? UNVERIFIED : FAILED);
    } finally {
      checking = false;
    }
  }

  /** Starts the update that is ready now: the person may have taken hours to answer. */
  async function next(): ReturnType<Next> {
    leaving = true;
    return staged && (await source.stands(staged)) ? source.next(staged) : undefined;
  }

  return {
    start() {
      if (started) return false;
      started = true;
      report(state);
      source.tidyUp().catch(log);
      clock.later(() => {
        every(clock, source.checkEveryMs, () => void check());
        void check();
      }, FIRST_CHECK_MS);
      return true;
    },
    state: () => state,
    check: () => void check(),
    async install() {
      if (!staged || installing) return false;
      installing = true;
      try {
        if (await source.stands(staged)) return await needs.relaunch(next);
        staged = null;
        void check();
      } catch (error) {
        log(error);
        report(NOT_RESTARTED);
      } finally {
        installing = false;
        leaving = false;
      }
      return false;
    },
  };
}
