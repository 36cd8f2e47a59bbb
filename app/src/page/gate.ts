import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import { openPageStores } from '../../../lib/storage/page-stores.ts';
import { showStartProblem } from './start-problem.ts';

// The only module that the document loads. It opens what this device keeps while the page's own code is on its way.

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

try {
  const [{ start }, stores, endpoints] = await Promise.all([
    import('./start.ts'),
    openPageStores(),
    loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
    ...HELD_WHILE_OPEN.map(holdLock),
  ]);
  start({ ...stores, endpoints });
} catch (error) {
  console.error('The window could not be built:', error);
  showStartProblem(window);
}
