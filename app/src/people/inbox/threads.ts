import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import { isDue, type KeptMessage, type SendStatus } from './kept-copies.ts';

export type ThreadMessage = OrdinaryMessage & { readonly sendStatus?: SendStatus };

/** What the person and another one have written to each other, the oldest first. */
export type InboxThread = {
  readonly peer: string;
  readonly messages: readonly ThreadMessage[];
  /** Messages of the other one that the person has not seen. */
  readonly unread: number;
  /** How many the person has written. */
  readonly sent: number;
};

export type ThreadsView = {
  readonly account: string;
  readonly now: Seconds;
  isBlocked(pubkey: string): boolean;
};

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
