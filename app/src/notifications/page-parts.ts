import { part } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import { createBrowserNotices } from './browser-notices.ts';
import { createChime } from './chime.ts';
import { createDeliver } from './deliver.ts';
import { callGoingOn } from './host.ts';
import { isNoticeSettingOn } from './notice-settings.ts';

export const chime = part('chime', ({ clock }: Page) =>
  createChime({ clock, createContext: () => new AudioContext() }),
);

/** What shows notices: the desktop program, or else the browser. `browser` is null in the desktop program. */
export const systemNotices = part('notices of the system', ({ window }: Page) => {
  const { quendleDesktop: system } = window;
  if (system) return { system, browser: null };
  const browser = createBrowserNotices(window);
  return { system: browser, browser };
});

/** Whether this device notifies at all. */
export const mayNotify = part('permission to notify', (page: Page) => {
  const { window, store } = page;
  const { browser } = systemNotices.of(page);
  const mayNow = () => browser?.isAllowed !== false && isNoticeSettingOn(store, 'notify');
  window.addEventListener('pointerdown', () => mayNow() && chime.of(page).unlock(), { once: true });
  return mayNow;
});

export const deliverNotices = part('delivery of notices', (page: Page) => {
  const { system, browser } = systemNotices.of(page);
  return createDeliver({
    store: page.store,
    system,
    chime: browser ? null : chime.of(page),
    isOnCall: () => callGoingOn.of(page).isOn,
  });
});
