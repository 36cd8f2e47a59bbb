import type { ConversationEntry } from '../../../lib/chat/conversation-view.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { PersonLabel } from '../conversation/log/person-label.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import type { Deliver } from './deliver.ts';
import { isNoticeSettingOn } from './notice-settings.ts';
import { destructNotice, knockNotice, knockTag, messageNotice, messageTag } from './notice-text.ts';
import { effectiveLevel, shouldNotify } from './notification-levels.ts';

/** What is unread in a room of the person's list. */
export type RoomNews = {
  readonly roomId: string;
  readonly title: string;
  readonly unread: readonly UnreadMessage[];
  readonly nameOf: PersonLabel;
};

type UnreadMessage = {
  readonly entry: ConversationEntry;
  /** It names the person, or answers them. */
  isForReader(): boolean;
};

/** Tells somebody who does not look at the window what is new, as loudly as they asked for. */
export type Notices = {
  /** To be called with all rooms whenever something has changed in one. */
  follow(rooms: readonly RoomNews[]): void;
  /** Somebody asks to come in. Gives what is to be called when they need no answer any more. */
  knocked(room: Pick<RoomNews, 'roomId' | 'title'>, name: string): () => void;
  /** A room will soon destroy itself, as the text says. Gives what is to be called when it is gone: the notice names it. */
  willDestruct(room: Pick<RoomNews, 'roomId' | 'title'>, text: string): () => void;
};

export type NoticesNeeds = {
  readonly clock: Clock;
  /** Of whoever acts here. */
  readonly person: Pick<Life, 'onClose'> & { readonly pubkey: string | null; readonly records: PersonStore };
  readonly settings: DeviceStore;
  readonly deliver: Deliver;
  /** Whether the person sees what comes into the room now, and so reads it. */
  isReading(roomId: string): boolean;
  /** Whether the window is in front, and somebody sits there. */
  isAttended(): boolean;
};

/** What was said earlier before the person came is old news. */
const OLD_NEWS_SECONDS = 300;

/** Relays give what was said during a break all at once, and perhaps the person has read it on another device. */
const JUST_SAID_SECONDS = 10;
const READ_ELSEWHERE_MS = 5000;

export function createNotices(needs: NoticesNeeds): Notices {
  const { clock, person, settings, deliver, isReading, isAttended } = needs;
  const oldUntil = nowSeconds(clock) - OLD_NEWS_SECONDS;
  const heard = new Set<string>();
  /** Rooms with a notice on the screen. */
  const told = new Set<string>();
  let now: ReadonlyMap<string, RoomNews> = new Map();
  const isOn = () => isNoticeSettingOn(settings, 'notify');
  const inRoom = (roomId: string) => [person.records, person.pubkey, roomId, nowSeconds(clock)] as const;

  function hear({ roomId, unread }: RoomNews): void {
    const fresh = unread.filter(({ entry }) => !heard.has(entry.key));
    for (const { entry } of fresh) heard.add(entry.key);
    if (fresh.length === 0 || !isOn() || isReading(roomId)) return;
    const level = effectiveLevel(...inRoom(roomId));
    const isWanted = ({ entry, isForReader }: UnreadMessage) =>
      entry.original.sentAt >= oldUntil && (level === 'all' || (level === 'mentions' && isForReader()));
    const wanted = fresh.findLast(isWanted)?.entry;
    if (!wanted) return;
    const isLate = nowSeconds(clock) - wanted.original.sentAt > JUST_SAID_SECONDS;
    if (isLate) clock.later(() => tell(roomId, wanted.key), READ_ELSEWHERE_MS);
    else tell(roomId, wanted.key);
  }

  /** Unless it was read or taken back meanwhile, or the person wants to hear no more. */
  function tell(roomId: string, key: string): void {
    const room = now.get(roomId);
    const entry = room?.unread.find((each) => each.entry.key === key)?.entry;
    if (!room || !entry || !isOn() || !shouldNotify(...inRoom(roomId))) return;
    const { shown } = entry;
    const by = room.nameOf(shown.participant, shown.name);
    deliver.showNotification(
      messageNotice(room, isNoticeSettingOn(settings, 'showText') ? { by, message: shown } : null),
      roomId,
    );
    told.add(roomId);
  }

  function takeBack(roomId: string): void {
    told.delete(roomId);
    deliver.takeBack(messageTag(roomId));
  }

  person.onClose(() => {
    now = new Map();
    for (const roomId of told) takeBack(roomId);
  });

  return {
    follow(rooms) {
      const before = now;
      now = new Map(rooms.map((room) => [room.roomId, room]));
      for (const room of rooms) if (room.unread !== before.get(room.roomId)?.unread) hear(room);
      for (const roomId of told) if (!now.get(roomId)?.unread.length) takeBack(roomId);
    },
    knocked(room, name) {
      if (isAttended() || !isOn() || !shouldNotify(...inRoom(room.roomId))) return () => {};
      deliver.showNotification(knockNotice(room, name), room.roomId);
      return () => deliver.takeBack(knockTag(room.roomId));
    },
    willDestruct(room, text) {
      if (isReading(room.roomId) || !isOn() || !shouldNotify(...inRoom(room.roomId))) return () => {};
      const notice = destructNotice(room, text);
      deliver.showNotification(notice, room.roomId);
      return () => deliver.takeBack(notice.tag);
    },
  };
}
