import { type ChatMessage, type MessageRef, messageKey, refOf } from './message.ts';
import { compareHeld, indexMessages, type MessageIndex } from './message-index.ts';
import { correctedKey, correctionsOf, findStanding, namedThread, stands, threadBeginning } from './message-links.ts';

/** One message as people see it, with its corrections and replies. */
export type ConversationEntry = {
  /** The key of the original message. */
  readonly key: string;
  readonly original: ChatMessage;
  /** The original with its newest correction. */
  readonly shown: ChatMessage;
  readonly edits: readonly ChatMessage[];
  readonly edited: boolean;
  readonly retracted: boolean;
  /** Corrections, reactions and retractions of the message, in the order of their arrival. */
  readonly about: readonly ChatMessage[];
  readonly reply?: MessageRef | undefined;
  /** The first message of its thread. */
  readonly thread?: MessageRef | undefined;
};

export type StreamEntry = ConversationEntry & {
  readonly replies: readonly ConversationEntry[];
  /** The beginning of its thread is not held here. */
  readonly orphan: boolean;
};

/** The entries of a conversation. Each is made only when it is asked for. */
export type ConversationView = {
  /** The entries of the conversation itself, oldest first. Replies stand with the message that began their thread. */
  readonly stream: readonly StreamEntry[];
  /** Oldest first. A correction without its original stands under the key of that original. */
  readonly byKey: ReadonlyMap<string, ConversationEntry>;
  /** By the entry's own `key`. */
  get(key: string): ConversationEntry | undefined;
  /** The entry that another message names. */
  named(ref: MessageRef): ConversationEntry | undefined;
  /** Null for a message that only changes another one. The same object until its entry changes. */
  entryOf(message: ChatMessage): ConversationEntry | null;
  /** The entries that reply to exactly this message. */
  answersTo(key: string): readonly ConversationEntry[];
};

const NONE: readonly never[] = [];

/** Several parts of a screen use the same messages. */
const views = new WeakMap<readonly ChatMessage[], ConversationView>();
const entries = new WeakMap<ChatMessage, ConversationEntry>();

/** The list must not be changed afterwards. */
export function buildConversation(messages: readonly ChatMessage[]): ConversationView {
  const view = views.get(messages) ?? createView(messages);
  views.set(messages, view);
  return view;
}

/** The entries from this second on, oldest first. The list must be in order of time, as those of logs are. */
export function entriesSince(messages: readonly ChatMessage[], second: number): readonly ConversationEntry[] {
  const { entryOf } = buildConversation(messages);
  return messages.slice(firstSince(messages, second)).flatMap((message) => entryOf(message) ?? []);
}

/** The index of the first message from this second or later, or the length of the list. */
export function firstSince(messages: readonly ChatMessage[], second: number): number {
  let [low, high] = [0, messages.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((messages[middle]?.sentAt ?? 0) < second) low = middle + 1;
    else high = middle;
  }
  return low;
}

function createView(messages: readonly ChatMessage[]): ConversationView {
  const index = indexMessages(messages);
  let byKey: ReadonlyMap<string, ConversationEntry> | null = null;
  let stream: readonly StreamEntry[] | null = null;

  const view: ConversationView = {
    get byKey() {
      index.turnTo(messages);
      const standing = () => messages.filter((message) => stands(index, message)).sort(compareHeld);
      byKey ??= new Map(standing().map((message) => [standingKey(message), entryFor(index, message)]));
      return byKey;
    },
    get stream() {
      const all = [...view.byKey.values()];
      stream ??= gatherThreads(index, all);
      return stream;
    },
    get(key) {
      index.turnTo(messages);
      const message = index.byKey.get(key);
      return (message && view.entryOf(message)) ?? undefined;
    },
    named(ref) {
      index.turnTo(messages);
      const message = findStanding(index, messageKey(ref));
      return message && entryFor(index, message);
    },
    entryOf(message) {
      index.turnTo(messages);
      return stands(index, message) ? entryFor(index, message) : null;
    },
    answersTo(key) {
      index.turnTo(messages);
      return index.answersTo(key).flatMap((message) => view.entryOf(message) ?? []);
    },
  };
  return view;
}

/** A correction that stands for a missing original has that original's key. */
const standingKey = (message: ChatMessage) =>
  message.replaces === undefined ? messageKey(refOf(message)) : correctedKey(message);

function entryFor(index: MessageIndex, original: ChatMessage): ConversationEntry {
  const known = entries.get(original);
  const key = known?.key ?? messageKey(refOf(original));
  const isStandIn = original.replaces !== undefined;
  const about = index.about(isStandIn ? correctedKey(original) : key);
  const edits = isStandIn ? NONE : correctionsOf(index, key);
  const thread = threadOf(index, original);
  if (known?.about === about && isSameRef(known.thread, thread) && isSameList(known.edits, edits)) return known;

  const newest = edits.at(-1);
  const entry = {
    key,
    original,
    shown: newest ? correct(original, newest) : original,
    edits,
    edited: isStandIn || edits.length > 0,
    retracted: about.some(({ retracts }) => retracts !== undefined),
    about,
    reply: original.reply,
    thread,
  };
  entries.set(original, entry);
  return entry;
}

const correct = (original: ChatMessage, { text, attachments, artwork, mentions }: ChatMessage): ChatMessage => ({
  ...original,
  text,
  attachments,
  artwork,
  mentions,
});

const isSameList = (a: readonly ChatMessage[], b: readonly ChatMessage[]) =>
  a.length === b.length && a.every((message, index) => message === b[index]);

const isSameRef = (a: MessageRef | undefined, b: MessageRef | undefined) =>
  a?.messageId === b?.messageId && a?.participant === b?.participant;

function threadOf(index: MessageIndex, message: ChatMessage): MessageRef | undefined {
  const named = namedThread(message);
  const beginning = named && threadBeginning(index, message);
  return beginning ? refOf(beginning) : named;
}

function gatherThreads(index: MessageIndex, all: readonly ConversationEntry[]): readonly StreamEntry[] {
  const replies = new Map<ChatMessage, ConversationEntry[]>();
  const inStream = all.filter((entry) => {
    const beginning = threadBeginning(index, entry.original);
    if (!beginning || beginning === entry.original) return true;
    const others = replies.get(beginning);
    if (others) others.push(entry);
    else replies.set(beginning, [entry]);
    return false;
  });
  return inStream.map((entry) => ({
    replies: replies.get(entry.original) ?? NONE,
    orphan: entry.thread !== undefined,
    ...entry,
  }));
}
