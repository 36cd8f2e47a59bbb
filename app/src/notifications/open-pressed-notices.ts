import { isHexKey, isRecord } from '../../../lib/check.ts';
import type { WorkerEvent, WorkerScope } from './worker-scope.ts';

/** A press on a browser's notice leads to its room, also when the page was closed meanwhile. */
export function openPressedNotices(scope: WorkerScope): void {
  const { registration, clients } = scope;

  async function open(roomId: string): Promise<void> {
    const windows = await clients.matchAll({ type: 'window', includeUncontrolled: true });
    // the pages of boards lie deeper
    const page = windows.find(({ url }) => new URL('.', url).href === registration.scope);
    if (page) {
      page.postMessage(roomId);
      await page.focus();
    } else await clients.openWindow(`${registration.scope}#${roomId}`);
  }

  scope.addEventListener('notificationclick', (event) => {
    const { notification } = event as WorkerEvent & { readonly notification: Notification };
    notification.close();
    const { data } = notification;
    if (isRecord(data) && isHexKey(data.roomId)) (event as WorkerEvent).waitUntil(open(data.roomId));
  });
}
