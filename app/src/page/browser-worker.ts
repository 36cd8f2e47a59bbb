import { keepEarlierRuntime } from '../calls/camera/earlier-runtime.ts';
import { openPressedNotices } from '../notifications/open-pressed-notices.ts';
import type { WorkerScope } from '../notifications/worker-scope.ts';

/**
 * Only browsers have this worker, and only where somebody has allowed notices or has installed the page long ago. What pages
 * ask for passes it by, but for a few files of the camera.
 */
const scope = globalThis as unknown as WorkerScope;

openPressedNotices(scope);
keepEarlierRuntime(scope, caches);
