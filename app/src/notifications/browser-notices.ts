import { isHexKey } from '../../../lib/check.ts';
import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { roomTag } from './notice-text.ts';

/** Where the page runs in a browser. It keeps notices on its disk, in the clear, until somebody takes them off the screen. */
export type BrowserNotices = Pick<QuendleDesktop, 'notify' | 'clearNotice' | 'clearRoomNotices' | 'onOpenRoom'> & {
  /** Whether somebody has allowed it. */
  readonly isAllowed: boolean;
  /** Asks them, which only a press may do. */
  ask(): Promise<boolean>;
};

const WORKER = `${import.meta.env.BASE_URL}sw.js`;
const ICON = `${import.meta.env.BASE_URL}pwa-512x512.png`;

type BrowserWindow = Pick<Window, 'navigator'> & { readonly Notification?: typeof Notification };

export function createBrowserNotices({ navigator, Notification }: BrowserWindow): BrowserNotices {
  const { serviceWorker } = navigator;
  const isAllowed = () => serviceWorker !== undefined && Notification?.permission === 'granted';
  const inTurn = createTurns();

  /** In their order: what is taken back may not be shown yet. */
  function next(work: (worker: ServiceWorkerRegistration) => Promise<unknown>): void {
    if (!isAllowed()) return;
    inTurn(async () => {
      await serviceWorker.register(WORKER);
      await work(await serviceWorker.ready);
    }).catch((error) => console.warn('The browser did not take a notice:', error));
  }

  const clear = (isMeant: (notice: Notification) => boolean) =>
    next(async (worker) => {
      for (const notice of await worker.getNotifications()) if (isMeant(notice)) notice.close();
    });

  return {
    get isAllowed() {
      return isAllowed();
    },
    ask: async () => (await Notification?.requestPermission()) === 'granted' && isAllowed(),
    notify: ({ title, body, tag, roomId, silent }) =>
      next(async (worker) => {
        const show = () => worker.showNotification(title, { body, tag, silent, icon: ICON, data: { roomId } });
        await show();
        // an engine that still removes an earlier notice with this tag takes the new one off as well
        if ((await worker.getNotifications({ tag })).length === 0) await show();
      }),
    clearNotice: (tag) => clear((notice) => notice.tag === tag),
    clearRoomNotices: (roomId) => clear(({ tag }) => tag.startsWith(roomTag(roomId))),
    onOpenRoom(listener) {
      const hear = ({ data }: MessageEvent) => isHexKey(data) && listener(data);
      serviceWorker?.addEventListener('message', hear);
      return () => serviceWorker?.removeEventListener('message', hear);
    },
  };
}
