import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { pageAround } from '../open/person-parts.ts';
import { projectKeys, readsNow, unreadBadge } from './host.ts';
import { createNotices, type RoomNews } from './notices.ts';
import { deliverNotices, mayNotify } from './page-parts.ts';
import { createPersonNotifications } from './room-notifications.ts';

/** What the person wants to hear of. */
export const personNotifications = part('notifications', (person: Person) =>
  createPersonNotifications({ ...pageAround.of(person), person }),
);

export const personNotices = part('notices', (person: Person) => {
  const page = pageAround.of(person);
  return createNotices({
    projectsOf: projectKeys.of(person),
    clock: page.clock,
    person,
    deliver: deliverNotices.of(page),
    settings: page.store,
    isOn: mayNotify.of(page),
    isReading: readsNow.of(page),
    isAttended: () => page.attendance.isThere,
  });
});

/** Counts what is unread in rooms that are not muted. To be called with the news of all rooms. */
export const countUnread = part('count of unread messages', (person: Person) => {
  const notifications = personNotifications.of(person);
  const show = unreadBadge.of(pageAround.of(person));
  let news: readonly RoomNews[] = [];
  // the program's icon may still have a number from before
  let shown: number | null = null;

  function count(): void {
    const heard = news.filter(({ roomId }) => !notifications.isMuted(roomId));
    const unread = heard.reduce((total, each) => total + each.unread.length, 0);
    if (unread !== shown) show(unread);
    shown = unread;
  }
  notifications.onChange(count);
  return (next: readonly RoomNews[]) => {
    news = next;
    count();
  };
});
