import type { ConversationEntry } from '../../../lib/chat/conversation-view.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { PersonLabel } from '../conversation/log/person-label.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import type { Deliver } from './deliver.ts';
import { isNoticeSettingOn } from './notice-settings.ts';
import { destructNotice, knockNotice, knockTag, messageNotice, messageTag } from './notice-text.ts';
import { effectiveLevel, shouldNotify } from './notification-levels.ts';
import { noteTold, toldMessages } from './told-messages.ts';

/** What is unread in a room of the person's list, or in a conversation beside its own. */
export type RoomNews = {
  readonly roomId: string;
  /** The channel of the conversation. Absent for the room's own. */
  readonly channel?: string;
  readonly title: string;
  readonly unread: readonly UnreadMessage[];
  readonly nameOf: PersonLabel;
};

type UnreadMessage = {
  readonly entry: ConversationEntry;
  /** It names the person, or answers them. */
  isForReader(): boolean;
};

/** Tells a person who looks away from the window what is new, as loudly as they asked for. */
export type Notices = {
  /**
   * To be called with all rooms whenever something has changed in one, and by an open room with the conversations beside its
   * own: `from` tells apart who knows of what.
   */
  follow(rooms: readonly RoomNews[], from?: object): void;
  /** A guest asks to come in. Gives what is to be called when they need no answer any more. */
  knocked(room: Pick<RoomNews, 'roomId' | 'title'>, name: string): () => void;
  /** A room will soon destroy itself, as the text says. Gives what is to be called when it is gone: the notice names it. */
  willDestruct(room: Pick<RoomNews, 'roomId' | 'title'>, text: string): () => void;
};

export type NoticesNeeds = {
  readonly clock: Clock;
  /** The acting person. */
  readonly person: Pick<Life, 'onClose'> & { readonly pubkey: string | null; readonly records: PersonStore };
  readonly settings: DeviceStore;
  readonly deliver: Deliver;
  /** The keys of the projects that have the room. */
  projectsOf(roomId: string): readonly string[];
  /** Whether this device notifies at all. */
  isOn(): boolean;
  /** Whether the person sees what comes into the conversation now, and so reads it. */
  isReading(roomId: string, channel?: string): boolean;
  /** Whether the window is in front, and the person sits there. */
  isAttended(): boolean;
};

/** What was said earlier before the person came is old news. */
const OLD_NEWS_SECONDS = 300;

/** Relays give what was said during a break all at once, and perhaps the person has read it on another device. */
const JUST_SAID_SECONDS = 10;
const READ_ELSEWHERE_MS = 5000;

export function createNotices(needs: NoticesNeeds): Notices {
  const { clock, person, settings, deliver, isOn, isReading, isAttended } = needs;
  const oldUntil = nowSeconds(clock) - OLD_NEWS_SECONDS;
  const heard = new Set(toldMessages(person.records).keys());
  /** The tags of notices that are on the screen. */
  const told = new Set<string>();
  const sources = new Map<object | undefined, readonly RoomNews[]>();
  let now: ReadonlyMap<string, RoomNews> = new Map();
  const inRoom = (roomId: string) =>
    [person.records, roomId, person.pubkey, nowSeconds(clock), needs.projectsOf(roomId)] as const;

  function hear(room: RoomNews): void {
    const { roomId, channel, unread } = room;
    const fresh = unread.filter(({ entry }) => !heard.has(entry.key));
    for (const { entry } of fresh) heard.add(entry.key);
    if (fresh.length === 0 || !isOn() || isReading(roomId, channel)) return;
    const level = effectiveLevel(...inRoom(roomId));
    const isWanted = ({ entry, isForReader }: UnreadMessage) =>
      entry.original.sentAt >= oldUntil && (level === 'all' || (level === 'mentions' && isForReader()));
    const wanted = fresh.findLast(isWanted)?.entry;
    if (!wanted) return;
    const isLate = nowSeconds(clock) - wanted.original.sentAt > JUST_SAID_SECONDS;
    const tag = messageTag(room);
    if (isLate) clock.later(() => tell(tag, wanted.key), READ_ELSEWHERE_MS);
    else tell(tag, wanted.key);
  }

  /** Unless it was read or taken back meanwhile, or the person wants to hear no more. */
  function tell(tag: string, key: string): void {
    const room = now.get(tag);
    const index = room?.unread.findIndex((each) => each.entry.key === key) ?? -1;
    const entry = room?.unread[index]?.entry;
    if (!room || !entry || !isOn() || !shouldNotify(...inRoom(room.roomId))) return;
    const { shown } = entry;
    const by = room.nameOf(shown.participant, shown.name);
    deliver.showNotification(
      messageNotice(room, isNoticeSettingOn(settings, 'showText') ? { by, message: shown } : null),
      room.roomId,
    );
    told.add(tag);
    // the notice also stands for what was said before
    const covered = room.unread
      .slice(0, index + 1)
      .map((each) => [each.entry.key, each.entry.original.sentAt] as const);
    noteTold(person.records, covered, nowSeconds(clock) - OLD_NEWS_SECONDS);
  }

  function takeBack(tag: string): void {
    told.delete(tag);
    deliver.takeBack(tag);
  }

  person.onClose(() => {
    now = new Map();
    for (const tag of told) takeBack(tag);
  });

  return {
    follow(rooms, from) {
      const before = now;
      sources.set(from, rooms);
      if (rooms.length === 0) sources.delete(from);
      now = new Map([...sources.values()].flat().map((room) => [messageTag(room), room]));
      for (const room of rooms) if (room.unread !== before.get(messageTag(room))?.unread) hear(room);
      for (const tag of told) if (!now.get(tag)?.unread.length) takeBack(tag);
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
