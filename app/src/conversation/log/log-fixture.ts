import { type ChatMessage, compareMessages } from '../../../../lib/chat/message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { LogRoom, ShownSession } from './show-log.ts';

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

/** A joined room as the log sees it, on Max's screen. */
export function createSpokenRoom(messages: readonly ChatMessage[] = []) {
  const listeners = new Set<(messages: readonly ChatMessage[]) => void>();
  let older: readonly ChatMessage[] = [];
  let held = messages;
  const change = (next: readonly ChatMessage[]) => {
    held = next.toSorted(compareMessages);
    for (const listener of listeners) listener(held);
  };
  const session: ShownSession = {
    participant: MAX,
    participants: () => [
      { participant: MAX, name: 'Max' },
      { participant: ANN, name: 'Ann' },
    ],
    onChange: () => () => {},
    chat: {
      messages: () => held,
      firstAnswer: Promise.resolve(),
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
  let hear = () => {};
  const transport = {
    connected: true,
    onConnection(listener: () => void) {
      hear = listener;
      return () => {};
    },
  };
  const delivery: LogRoom['delivery'] = {
    ...{ members: null, isQuiet: false },
    stateOf: () => 'sent',
    delivered: () => [],
    onChange: () => () => {},
  };
  const notes: LogRoom['notes'] = { all: () => [], onChange: () => () => {} };
  return {
    session,
    transport,
    delivery,
    notes,
    connect(connected: boolean) {
      transport.connected = connected;
      hear();
    },
    arrive: (...more: readonly ChatMessage[]) => change([...held, ...more]),
    keepOlder(messages: readonly ChatMessage[]) {
      older = messages;
    },
  };
}
