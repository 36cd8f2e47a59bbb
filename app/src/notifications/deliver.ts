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
  /** All that came from the room. */
  takeBackRoom(roomId: string): void;
};

export type DeliverNeeds = {
  /** The desktop program's, or those of a browser. */
  readonly system: Pick<QuendleDesktop, 'notify' | 'clearNotice' | 'clearRoomNotices'>;
  readonly store: DeviceStore;
  /** Null in a browser: a phone plays no sound of a page that lies in the background, but its own. */
  readonly chime: Pick<Chime, 'play'> | null;
  /** Whoever talks to others hears no bell, and neither do they. */
  isOnCall(): boolean;
};

/** Puts notices on the person's screen, with the program's own sound where it has one. */
export const createDeliver = ({ system, store, chime, isOnCall }: DeliverNeeds): Deliver => ({
  showNotification(notice, roomId) {
    const isHeard = isNoticeSettingOn(store, 'sound') && !isOnCall();
    system.notify({ ...notice, roomId, silent: chime !== null || !isHeard });
    if (isHeard) void chime?.play();
  },
  alert: (notice, roomId) => system.notify({ ...notice, roomId, silent: false }),
  takeBack: (tag) => system.clearNotice(tag),
  takeBackRoom: (roomId) => system.clearRoomNotices(roomId),
});
