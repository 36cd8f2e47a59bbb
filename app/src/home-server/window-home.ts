/*
 * Puts together what one window needs to use relays of the person's own: the device link, the
 * relay list, the room routes, activation and files. Link, relays and routes are made at once,
 * each handed to the next, and they share the storage, the clock and the browser's locks.
 * Activation and files are thin wrappers that load their code on a call and build on those same
 * routes and that same link.
 */
import { type BrowserLink, createBrowserLink } from '../../../lib/device-link/device-link.ts';
import { startTovrelEngine } from '../../../lib/device-link/engine.ts';
import { linkRecordStore } from '../../../lib/device-link/link-record.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Lock, LockIfFree } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { isRoomAlive } from '../records/saved-room.ts';
import { createDeviceStore } from '../records/stores.ts';
import type { RoomActivation } from './activation.ts';
import type { HomeFiles } from './files/home-files.ts';
import type { FollowedRoutes } from './follow-routes.ts';
import { createOwnRelays, type OwnRelays } from './own-relays.ts';
import { createRoomRoutes, type RoomRoutes } from './room-routes.ts';

/** The relays of the person's own, and the rooms that go over them. */
export type WindowHome = {
  readonly link: BrowserLink;
  readonly relays: OwnRelays;
  readonly routes: RoomRoutes;
  readonly activation: RoomActivation;
  readonly files: HomeFiles;
  /** What the person should do before this browser forgets how to reach their relays, or null. */
  leftThere(): Promise<string | null>;
};

/**
 * The consents and the barrier come in through FollowedRoutes.
 */
export type WindowHomeNeeds = FollowedRoutes & {
  readonly storage: KeyValueStore;
  readonly clock: Clock;
  readonly window: Window;
};

export function createWindowHome({ storage, clock, window, consents, barrier }: WindowHomeNeeds): WindowHome {
  const { locks } = window.navigator;
  // Waits for its turn and holds the name exclusively until the promise of the work settles.
  const lock: Lock = (name, work) => locks.request(name, work) as ReturnType<typeof work>;
  // Does not wait: if the name is taken, the browser passes null, the work never starts and the
  // result is null.
  const lockIfFree: LockIfFree = (name, work) =>
    locks.request(name, { ifAvailable: true }, (free) => free && work()) as ReturnType<typeof work>;
  const link = createBrowserLink({ store: linkRecordStore(lock), lockIfFree, clock, start: startTovrelEngine });
  const relays = createOwnRelays(link, createDeviceStore(storage), (url) => new WebSocket(url));
  const routes = createRoomRoutes({
    barrier,
    consents,
    relays,
    link,
    // The time is read at each question, so a room can run out while the window is open.
    isAlive: (room) => isRoomAlive(storage, room, nowSeconds(clock)),
    clock,
    random: Math.random,
  });
  // Each call builds a new activation, although the module is loaded only once. Nothing may
  // therefore be kept in that object between calls; what must last belongs in the routes.
  async function openActivation(): Promise<RoomActivation> {
    const { createRoomActivation } = await import('./activation.ts');
    return createRoomActivation({ routes, relays, resume: link.resume, lock, clock });
  }
  /** What is known of them stands in the journal alone. */
  async function openFiles(): Promise<HomeFiles> {
    // Both modules are fetched side by side. If either fails to load, the file operation that
    // asked for it rejects.
    const [{ createHomeFiles }, { createFileJournal }] = await Promise.all([
      import('./files/home-files.ts'),
      import('./files/journal.ts'),
    ]);
    return createHomeFiles({ journal: createFileJournal(lock), routes, link, lock, clock });
  }
  const files: HomeFiles = {
    upload: async (...order) => (await openFiles()).upload(...order),
    download: async (...order) => (await openFiles()).download(...order),
    uploads: async () => (await openFiles()).uploads(),
    remove: async (upload) => (await openFiles()).remove(upload),
  };
  // A persisted page goes into the back/forward cache and may return, so its link is kept.
  // Otherwise the link is stopped.
  window.addEventListener('pagehide', ({ persisted }) => persisted || void link.stop());
  return {
    link,
    relays,
    routes,
    activation: {
      activate: async (request) => (await openActivation()).activate(request),
      renew: async (...order) => (await openActivation()).renew(...order),
      withdraw: async (room) => (await openActivation()).withdraw(room),
      release: async (room) => (await openActivation()).release(room),
    },
    files,
    // Permissions come first: while any is saved, the answer is given without loading the file
    // code. Uploads are mentioned only once no permission is left.
    async leftThere() {
      if (routes.permissions().length > 0) {
        return 'Withdraw saved Yarnel room permissions before forgetting this browser.';
      }
      // those of a list that cannot be read are lost in any case
      const uploads = await files.uploads().catch(() => []);
      return uploads.length > 0
        ? 'Private uploads of yours are still on a Yarnel. Once this browser is forgotten, you cannot delete them from here.'
        : null;
    },
  };
}
