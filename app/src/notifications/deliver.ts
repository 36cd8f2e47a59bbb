import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import type { DeviceStore } from '../records/stores.ts';
import type { Chime } from './chime.ts';
import { isNoticeSettingOn } from './notice-settings.ts';
import type { NoticeText } from './notice-text.ts';

export type Deliver = {
  showNotification(notice: NoticeText, roomId: string): void;
  /** The same with the system's sound, for what cannot wait. */
  alert(notice: NoticeText, roomId: string): void;
  takeBack(tag: string): void;
};

export type DeliverNeeds = {
  /** Only the desktop program has it. */
  readonly desktop: Pick<QuendleDesktop, 'notify' | 'clearNotice'> | undefined;
  readonly store: DeviceStore;
  readonly chime: Pick<Chime, 'play'>;
  /** Whoever talks to others hears no bell, and neither do they. */
  isOnCall(): boolean;
};

/** Puts notices on the person's screen, with the program's own sound. */
export const createDeliver = ({ desktop, store, chime, isOnCall }: DeliverNeeds): Deliver => ({
  showNotification(notice, roomId) {
    if (!desktop) return;
    desktop.notify({ ...notice, roomId, silent: true });
    if (isNoticeSettingOn(store, 'sound') && !isOnCall()) void chime.play();
  },
  alert: (notice, roomId) => desktop?.notify({ ...notice, roomId, silent: false }),
  takeBack: (tag) => desktop?.clearNotice(tag),
});
