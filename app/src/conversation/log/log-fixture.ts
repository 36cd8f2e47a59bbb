import { type ConversationEntry, entriesSince } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, compareMessages } from '../../../../lib/chat/message.ts';
import type { PastPage } from '../../../../lib/chat/past-messages.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { ReadingPlace } from '../../records/saved-room.ts';
import type { LogSubject } from './show-log.ts';

export const MAX = 'a1'.repeat(32);
export const ANN = '3c'.repeat(32);

const credential: NostrEvent = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };

let count = 0;

/** A message that somebody said. Ids grow, so that those of one second keep their order. */
export function said(participant: string, text: string, sentAt: number, more: Partial<ChatMessage> = {}): ChatMessage {
  const id = String(count++).padStart(8, '0');
  const name = participant === ANN ? 'Ann' : 'Max';
  return { id, participant, device: participant, credential, name, text, sentAt, ...more };
}

/** A conversation as the log sees it, on Max's screen. */
export function createSpokenConversation(messages: readonly ChatMessage[] = []) {
  const listeners = new Set<(messages: readonly ChatMessage[]) => void>();
  let older: readonly ChatMessage[] = [];
  let past: readonly PastPage[] = [];
  let held = messages;
  const change = (next: readonly ChatMessage[]) => {
    held = next.toSorted(compareMessages);
    for (const listener of listeners) listener(held);
  };
  let hear = () => {};
  const connection = {
    connected: true,
    onConnection(listener: () => void) {
      hear = listener;
      return () => {};
    },
  };
  const conversation: LogSubject['conversation'] = {
    me: MAX,
    people: () => [
      { participant: MAX, name: 'Max' },
      { participant: ANN, name: 'Ann' },
    ],
    photoOf: () => null,
    onPeople: () => () => {},
    connection,
    log: {
      stream: 'garden',
      messages: () => held,
      enoughToShow: Promise.resolve(),
      onChange(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      get hasOlder() {
        return older.length > 0;
      },
      async loadOlder() {
        const page = older;
        older = [];
        change([...page, ...held]);
        return page.length;
      },
    },
  };
  const delivery: LogSubject['delivery'] = {
    members: null,
    isQuiet: false,
    stateOf: () => 'sent',
    delivered: () => [],
    onChange: () => () => {},
  };
  const notes: LogSubject['notes'] = { all: () => [], onChange: () => () => {} };
  let readAt = Number.POSITIVE_INFINITY;
  const news: LogSubject['news'] = () => {
    const until = readAt;
    const isUnread = ({ original }: ConversationEntry) => original.participant !== MAX && original.sentAt > until;
    return { hasRead: true, first: (all) => entriesSince(all, until).find(isUnread) ?? null };
  };
  let kept: ReadingPlace | null = null;
  const place: LogSubject['place'] = {
    read: () => kept,
    keep(now) {
      kept = now;
    },
  };
  return {
    conversation,
    delivery,
    notes,
    news,
    place,
    /** Max has read everything that was said up to this second, and nothing after it. */
    read(second: number) {
      readAt = second;
    },
    connect(connected: boolean) {
      connection.connected = connected;
      hear();
    },
    arrive: (...more: readonly ChatMessage[]) => change([...held, ...more]),
    /** The conversation as a search sees it. */
    searched: {
      messages: () => held,
      onChange: conversation.log.onChange,
      async readPast(from = 0) {
        const page = past[from];
        if (!page) throw new Error('pool is closed');
        return page;
      },
    },
    /** Before the log there are these pages, the newest first. Each has the place of the next one. */
    keepPast(pages: readonly PastPage[]) {
      past = pages;
    },
    keepOlder(messages: readonly ChatMessage[]) {
      older = messages;
    },
  };
}
