import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { NO_ROUTES, type SavedRoutes, UNREADABLE } from './saved-routes.ts';

/**
 * Keeps all windows from speaking over public relays of a room that has just been taken from them. Each window shows by a lock by
 * which saved list it goes, and whoever changes the list waits until nobody holds the lock of an earlier one:
 *
 *   one window:      saves list 2 · tells the others · waits ……………………………… goes on
 *   another window:  goes by list 1 ………… reads list 2 · hangs up · goes by list 2
 *
 * So a room costs nothing here, and a window that hangs is noticed.
 */
export interface RouteBarrier {
  /** By what this window goes. While that changes, the next one comes last, and both hold. */
  readonly lists: readonly SavedRoutes[];
  /** Told when `lists` has changed. Whoever must hang up does so in the call. */
  onChange(listener: () => void): () => void;
  /** There is another list. Resolves when this window goes by it. */
  changed(): Promise<void>;
  /** The same for all windows. Fails with the sentence that is shown. */
  settle(): Promise<void>;
}

export type BarrierNeeds = {
  readonly locks: Pick<LockManager, 'request' | 'query'>;
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>;
  readonly clock: Clock;
  read(): Promise<SavedRoutes>;
  /** Whether all windows know of the barrier. */
  areWindowsReady(): Promise<boolean>;
};

export const ROUTE_CHANNEL = 'quendle.room-route-change.v1';
const CHANGED = 'changed';
const GOES_BY = 'quendle.room-routes.';
const PATIENCE_MS = 10_000;

const OLD_WINDOWS = 'Close other Quendle room windows or restart Quendle after updating, then retry activation.';
const HELD =
  'Another tab still has this room open. Wake or close it, then retry activation. Public routing remains held.';

/** Resolves when this window knows by which list it goes. Nothing may be said over public relays before. */
export async function openRouteBarrier(needs: BarrierNeeds): Promise<RouteBarrier> {
  const { locks, channel, clock, read, areWindowsReady } = needs;
  const listeners = createListeners('room routes');
  let lists: readonly SavedRoutes[] = [];
  /** The lock that this window holds. */
  let shown: { readonly revision: string; leave(): void } | null = null;
  /** Most people have saved none: so their windows look only once, when they hold the lock. */
  let guess: SavedRoutes | null = NO_ROUTES;
  let following: Promise<void> | null = null;
  let isDue = false;

  const goBy = (revision: string) =>
    new Promise<() => void>((resolve, reject) => {
      const hold = () => new Promise<void>((release) => resolve(release));
      locks.request(GOES_BY + revision, { mode: 'shared' }, hold).catch(reject);
    });

  function change(next: readonly SavedRoutes[]): void {
    lists = next;
    listeners.tell();
  }

  async function step(): Promise<void> {
    const next = guess ?? (await read());
    guess = null;
    const { revision } = next;
    if (revision !== shown?.revision) {
      change(shown ? [...lists.slice(0, 1), next] : []);
      const leave = await goBy(revision);
      // whoever saved another one meanwhile may have looked before this window held the lock
      if ((await read()).revision !== revision) {
        leave();
        isDue = true;
        return;
      }
      shown?.leave();
      shown = { revision, leave };
    }
    if (lists.length !== 1 || lists[0] !== next) change([next]);
  }

  async function catchUp(): Promise<void> {
    try {
      while (isDue) {
        isDue = false;
        await step();
      }
    } finally {
      following = null;
    }
  }

  function follow(): Promise<void> {
    isDue = true;
    following ??= catchUp();
    return following;
  }

  function changed(): Promise<void> {
    channel.postMessage(CHANGED);
    return follow();
  }

  channel.addEventListener('message', ({ data }) => {
    if (data === CHANGED) follow().catch((error) => console.error('Room routes cannot be followed:', error));
  });
  await follow();
  return {
    get lists() {
      return lists;
    },
    onChange: listeners.add,
    changed,
    async settle() {
      await changed();
      if (!(await areWindowsReady())) throw new Error(OLD_WINDOWS);
      const upToDate = [(await read()).revision, UNREADABLE].map((revision) => GOES_BY + revision);
      const { held = [] } = await locks.query();
      const earlier = held.flatMap(({ name = '' }) =>
        name.startsWith(GOES_BY) && !upToDate.includes(name) ? name : [],
      );
      const late = new AbortController();
      const stopWaiting = clock.later(() => late.abort(new Error(HELD)), PATIENCE_MS);
      try {
        for (const name of new Set(earlier)) await locks.request(name, { signal: late.signal }, () => {});
      } finally {
        stopWaiting();
      }
    },
  };
}
