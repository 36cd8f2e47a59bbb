import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { openPageStores } from '../../../lib/storage/page-stores.ts';
import { mayGo } from '../records/making-space.ts';
import { createDeviceStore } from '../records/stores.ts';
import { createTextSize } from '../shell/text-size.ts';
import { showStartProblem } from './start-problem.ts';

// The only module that the document loads. It opens what this device keeps while the page's own code is on its way.

/** The frame of the window stands from here on, in its right size: this setting lies in the clear. */
const textSize = createTextSize(document.documentElement, createDeviceStore(createKeyValueStore(() => localStorage)));

/** Whoever gets one of them exclusively knows that no page is open, or that none uses storage. */
const HELD_WHILE_OPEN = ['quendle.page.v1', 'quendle.storage.v1'];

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

const held = Promise.all(HELD_WHILE_OPEN.map(holdLock));

/**
 * Whether no other window is open, and this one sees the storage as it lies on the disk: after a reload it is as the engine
 * remembers it.
 */
async function isFirst(): Promise<boolean> {
  await held;
  const locks = await navigator.locks?.query();
  const isOnlyPage = locks?.held?.filter(({ name }) => name === HELD_WHILE_OPEN[0]).length === 1;
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return isOnlyPage && visit?.type === 'navigate';
}

try {
  const [{ start }, stores, endpoints] = await Promise.all([
    import('./start.ts'),
    openPageStores({ mayGo, isFirst }),
    loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
    held,
  ]);
  start({ ...stores, textSize, endpoints });
} catch (error) {
  console.error('The window could not be built:', error);
  showStartProblem(window);
}
