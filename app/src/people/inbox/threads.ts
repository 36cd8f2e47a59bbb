import type { KeptMessage } from './kept-copies.ts';
import type { InboxThread, ThreadMessage } from './people-inbox.ts';

export type ThreadsView = {
  readonly account: string;
  /** Whole seconds. */
  readonly now: number;
  isBlocked(pubkey: string): boolean;
};

/** Clocks of others may be ahead by as much. What is dated later waits until then. */
const AHEAD_SECONDS = 60;

export const isDue = (sentAt: number, now: number): boolean => sentAt <= now + AHEAD_SECONDS;

/** What is kept, by who wrote with whom. */
export function inboxThreads(kept: Iterable<KeptMessage>, { account, now, isBlocked }: ThreadsView) {
  const byPeer = new Map<string, KeptMessage[]>();
  for (const each of kept) {
    const { peer, sentAt } = each.message;
    if (peer && !isBlocked(peer) && isDue(sentAt, now)) byPeer.set(peer, [...(byPeer.get(peer) ?? []), each]);
  }
  const threads = Array.from(byPeer, ([peer, all]): InboxThread => {
    const own = all.filter(({ message }) => message.author === account);
    const messages = all
      .map(({ message, sendStatus }): ThreadMessage => ({ ...message, ...(sendStatus && { sendStatus }) }))
      .sort((a, b) => a.sentAt - b.sentAt || (a.id < b.id ? -1 : 1));
    const unread = all.filter(({ message, isRead }) => message.author !== account && !isRead).length;
    return { peer, messages, unread, sent: own.length };
  });
  return threads.sort(compareThreads);
}

function compareThreads(a: InboxThread, b: InboxThread): number {
  const lastAt = ({ messages }: InboxThread) => messages.at(-1)?.sentAt ?? 0;
  const areRead = a.unread === 0 && b.unread === 0;
  return (
    Number(b.unread > 0) - Number(a.unread > 0) ||
    (areRead ? b.sent - a.sent : 0) ||
    lastAt(b) - lastAt(a) ||
    (a.peer < b.peer ? -1 : 1)
  );
}
