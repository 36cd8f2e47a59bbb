import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { isBeingForgotten } from '../../../lib/storage/erase-device.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { countWindows, HELD_WHILE_OPEN } from '../../../lib/storage/open-windows.ts';
import { openPageStores, type PageStores } from '../../../lib/storage/page-stores.ts';
import { leadsToHttps } from '../../../lib/ui/in-place.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import { followRoutes } from '../home-server/follow-routes.ts';
import { mayGo } from '../records/making-space.ts';
import { readRoomsAhead } from '../records/read-ahead.ts';
import { createDeviceStore } from '../records/stores.ts';
import { createTextSize } from '../shell/text-size.ts';
import { showStartProblem } from './start-problem.ts';

// The only module that the document loads. It opens what this device keeps while the page's own code is on its way.

/** Resolves when the lock is held, which ends with the page. Without locks the page goes on at once. */
const holdLock = (name: string) =>
  new Promise<void>((resolve) => {
    const untilThePageCloses = () => {
      resolve();
      return new Promise<never>(() => {});
    };
    if (!navigator.locks) resolve();
    else navigator.locks.request(name, { mode: 'shared' }, untilThePageCloses).catch(() => resolve());
  });

/**
 * Whether no other window is open, and this one sees the storage as it lies on the disk: after a reload it is as the engine
 * remembers it.
 */
async function isFirst(held: Promise<unknown>): Promise<boolean> {
  await held;
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return visit?.type === 'navigate' && (await countWindows(navigator)) === 1;
}

async function openStores(held: Promise<unknown>): Promise<PageStores> {
  const stores = await openPageStores({ mayGo, isFirst: () => isFirst(held) });
  if (!stores.problem) readRoomsAhead(stores.device);
  return stores;
}

/** The frame of the window stands from here on, in its right size: this setting lies in the clear. */
const sizeFrame = () =>
  createTextSize(document.documentElement, createDeviceStore(createKeyValueStore(() => localStorage)));

async function open(textSize: TextSizeSetting): Promise<void> {
  const held = Promise.all(HELD_WHILE_OPEN.map(holdLock));
  const opened = openStores(held);
  const device = opened.then((stores) => stores.device);
  const [{ start }, stores, routes, endpoints] = await Promise.all([
    import('./start.ts'),
    opened,
    followRoutes(window, device),
    loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
    held,
  ]);
  // the engine had lost the mark, and it came back with the records
  if (isBeingForgotten()) window.location.reload();
  else start({ ...stores, textSize, endpoints, routes });
}

/** Does everything within its `try`: the person could do nothing about a window that stays as the document is. */
async function begin(): Promise<void> {
  try {
    const textSize = sizeFrame();
    if (leadsToHttps(window)) return;
    if (isBeingForgotten()) {
      const { finishForgetting } = await import('./finish-forgetting.ts');
      await finishForgetting(window, systemClock);
    } else await open(textSize);
  } catch (error) {
    console.error('The window could not be built:', error);
    showStartProblem(window);
  }
}

// not awaited: the page's own code needs this module, and the two would wait for each other
void begin();
