import { type ChatMessage, compareMessages, messageKey, refOf } from './message.ts';

/**
 * Indexes the messages of one conversation. It follows the conversation from list to list, and its cost depends on the changes
 * between them, not on the number of messages. The lists that it returns are in order of time, and are the same arrays until
 * they change.
 */
export type MessageIndex = {
  /** Call this first with the list that you ask about, because another caller may have used a different one. */
  turnTo(messages: readonly ChatMessage[]): void;
  readonly byKey: ReadonlyMap<string, ChatMessage>;
  /** Corrections, retractions and reactions. */
  about(key: string): readonly ChatMessage[];
  answersTo(key: string): readonly ChatMessage[];
  /** The messages of each person. */
  readonly byWriter: ReadonlyMap<string, readonly ChatMessage[]>;
};

const NONE: readonly never[] = [];

/** By the newest message of each list. The next list of the same conversation usually has it as well. */
const indexes = new WeakMap<ChatMessage, MessageIndex>();

/** Indexes the messages of one conversation, each of which occurs once. */
export function indexMessages(messages: readonly ChatMessage[]): MessageIndex {
  const known = messages.findLast((message) => indexes.has(message));
  const index = (known && indexes.get(known)) ?? createIndex();
  index.turnTo(messages);
  const newest = messages.at(-1);
  if (newest) indexes.set(newest, index);
  return index;
}

/** Also has a fixed order for messages of two people with the same id and time. */
export const compareHeld = (a: ChatMessage, b: ChatMessage): number =>
  compareMessages(a, b) || (a.participant < b.participant ? -1 : 1);

function createIndex(): MessageIndex {
  const byKey = new Map<string, ChatMessage>();
  const about = createLists(subjectOf);
  const answers = createLists(({ reply }) => reply && messageKey(reply));
  const writers = createLists(({ participant }) => participant);
  let held: readonly ChatMessage[] = NONE;

  return {
    turnTo(messages) {
      if (messages === held) return;
      const { gone, come } = changesBetween(held, messages, (message) => byKey.get(keyOf(message)) === message);
      for (const message of gone) byKey.delete(keyOf(message));
      for (const message of come) byKey.set(keyOf(message), message);
      for (const lists of [about, answers, writers]) lists.change(gone, come);
      held = messages;
    },
    byKey,
    about: about.at,
    answersTo: answers.at,
    byWriter: writers.all,
  };
}

const keyOf = (message: ChatMessage) => messageKey(refOf(message));

/** The message to which this one refers. People can correct and retract only their own messages. */
function subjectOf({ participant, reaction, replaces, retracts }: ChatMessage): string | undefined {
  if (reaction) return messageKey(reaction);
  const messageId = replaces ?? retracts;
  return messageId === undefined ? undefined : messageKey({ participant, messageId });
}

/** Compares both lists. At a difference, a message that is not held yet was added. Before one that is held, others were removed. */
function changesBetween(
  before: readonly ChatMessage[],
  after: readonly ChatMessage[],
  isHeld: (message: ChatMessage) => boolean,
) {
  const gone: ChatMessage[] = [];
  const come: ChatMessage[] = [];
  let at = 0;
  const skipTo = (message: ChatMessage | null) => {
    for (; at < before.length && before[at] !== message; at++) gone.push(before[at] as ChatMessage);
  };
  for (const message of after) {
    if (before[at] !== message && isHeld(message)) skipTo(message);
    if (before[at] === message) at++;
    else come.push(message);
  }
  skipTo(null);
  return { gone, come };
}

/** Groups messages by the key that they share. */
function createLists(keyFor: (message: ChatMessage) => string | undefined) {
  const all = new Map<string, readonly ChatMessage[]>();
  return {
    all,
    at: (key: string) => all.get(key) ?? NONE,
    change(gone: readonly ChatMessage[], come: readonly ChatMessage[]): void {
      const leaving = new Set(gone);
      const arriving = new Map<string | undefined, ChatMessage[]>(gone.map((message) => [keyFor(message), []]));
      for (const message of come) {
        const key = keyFor(message);
        const others = arriving.get(key);
        if (others) others.push(message);
        else arriving.set(key, [message]);
      }
      for (const [key, messages] of arriving) {
        if (key === undefined) continue;
        const staying = (all.get(key) ?? NONE).filter((message) => !leaving.has(message));
        const list = [...staying, ...messages].sort(compareHeld);
        if (list.length > 0) all.set(key, list);
        else all.delete(key);
      }
    },
  };
}
