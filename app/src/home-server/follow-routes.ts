import { systemClock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createDeviceStore } from '../records/stores.ts';
import { openRouteBarrier, ROUTE_CHANNEL, type RouteBarrier } from './barrier.ts';
import type { Consents } from './consents.ts';
import { mayHaveRoutes, NO_ROUTES } from './saved-routes.ts';

export type FollowedRoutes = { readonly consents: Pick<Consents, 'put'>; readonly barrier: RouteBarrier };

const USED = 'quendle.room-routes.v1';

/**
 * What a window has to know before it speaks of any room. Each start waits for it: a person without such a room waits for a
 * lock, and for no code, record or database.
 */
export async function followRoutes(window: Window, storage: Promise<KeyValueStore>): Promise<FollowedRoutes> {
  const { navigator, quendleDesktop: desktop } = window;
  const lock: Lock = (name, work) => navigator.locks.request(name, work) as ReturnType<typeof work>;
  const marks = {
    wasUsed: async () => createDeviceStore(await storage).get(USED) !== null,
    noteUse: async () => createDeviceStore(await storage).set(USED, 'true'),
  };
  let opened: Promise<Consents> | null = null;
  function consents(): Promise<Consents> {
    opened ??= import('./consents.ts').then(({ createConsents }) => createConsents(lock, marks));
    return opened;
  }
  const barrier = await openRouteBarrier({
    locks: navigator.locks,
    channel: new BroadcastChannel(ROUTE_CHANNEL),
    clock: systemClock,
    read: async () => ((await mayHaveRoutes()) ? (await consents()).read() : NO_ROUTES),
    // a browser has no windows of earlier versions
    areWindowsReady: async () => !desktop || (await desktop.yarnelRoomWindowReady()) === true,
  });
  return { barrier, consents: { put: async (permission) => (await consents()).put(permission) } };
}
