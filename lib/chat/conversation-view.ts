import { type ChatMessage, compareMessages, isPlainMessage, type MessageRef, messageKey, refOf } from './message.ts';

/** One message as people see it: with its corrections, and with what was said to it. */
export type ConversationEntry = {
  readonly original: ChatMessage;
  /** The original with its newest correction. */
  readonly shown: ChatMessage;
  readonly edits: readonly ChatMessage[];
  readonly edited: boolean;
  readonly retracted: boolean;
  readonly reply?: MessageRef | undefined;
  /** The first message of its thread. */
  readonly thread?: MessageRef | undefined;
  readonly replies: readonly ConversationEntry[];
  /** It belongs to a thread whose beginning is not here. */
  readonly orphan: boolean;
};

export type ConversationView = {
  /** What stands in the conversation itself, oldest first. Replies stand with the message that began their thread. */
  readonly stream: readonly ConversationEntry[];
  readonly byKey: ReadonlyMap<string, ConversationEntry>;
};

type Draft = { -readonly [Field in keyof ConversationEntry]: ConversationEntry[Field] } & {
  replies: ConversationEntry[];
};

/** Edits of edits and replies to replies are followed this far, so that no circle is followed for ever. */
const MAX_HOPS = 8;

/** Several parts of a screen look at the same messages. */
const known = new WeakMap<readonly ChatMessage[], ConversationView>();

/** The list must not change afterwards: its view is made once. */
export function buildConversation(messages: readonly ChatMessage[]): ConversationView {
  const view = known.get(messages) ?? build(messages);
  known.set(messages, view);
  return view;
}

function build(messages: readonly ChatMessage[]): ConversationView {
  const sorted = messages.toSorted(compareMessages);
  const entries = new Map<string, Draft>();
  for (const message of sorted) {
    if (isPlainMessage(message)) entries.set(messageKey(refOf(message)), entryOf(message));
  }
  applyEdits(entries, sorted);
  // nobody takes back, or corrects, what somebody else said: both name only an id of the sender's own
  for (const { participant, retracts } of sorted) {
    const entry = retracts === undefined ? undefined : entries.get(messageKey({ participant, messageId: retracts }));
    if (entry) entry.retracted = true;
  }
  return { stream: threadEntries(entries), byKey: entries };
}

const entryOf = (message: ChatMessage): Draft => ({
  original: message,
  shown: message,
  edits: [],
  edited: false,
  retracted: false,
  reply: message.reply,
  thread: message.thread ?? message.reply,
  replies: [],
  orphan: false,
});

function applyEdits(entries: Map<string, Draft>, sorted: readonly ChatMessage[]): void {
  const edits = sorted.filter((message) => message.replaces !== undefined);
  const editsByKey = new Map(edits.map((edit) => [messageKey(refOf(edit)), edit]));
  const targetOf = ({ participant, replaces = '' }: ChatMessage) => messageKey({ participant, messageId: replaces });

  const byOriginal = new Map<string, ChatMessage[]>();
  for (const edit of edits) {
    let key = targetOf(edit);
    for (let hop = 0; hop < MAX_HOPS && !entries.has(key); hop++) {
      const edited = editsByKey.get(key);
      if (!edited) break;
      key = targetOf(edited);
    }
    const group = byOriginal.get(key);
    if (group) group.push(edit);
    else byOriginal.set(key, [edit]);
  }
  for (const [key, group] of byOriginal) {
    const newest = group.at(-1);
    if (!newest) continue;
    const entry = entries.get(key);
    if (entry) {
      const { text, attachments, artwork, mentions } = newest;
      Object.assign(entry, {
        shown: { ...entry.original, text, attachments, artwork, mentions },
        edits: group,
        edited: true,
      });
    } else if (!entries.has(targetOf(newest))) {
      // the original is older than what is held here
      entries.set(targetOf(newest), { ...entryOf(newest), edited: true });
    }
  }
}

function threadEntries(entries: ReadonlyMap<string, Draft>): readonly ConversationEntry[] {
  const stream: ConversationEntry[] = [];
  const inOrder = [...entries.values()].sort((a, b) => compareMessages(a.original, b.original));
  // all beginnings are found before any link is rewritten, so that the depth of a thread does not depend on the order
  const roots = new Map(inOrder.map((entry) => [entry, rootOf(entries, entry)]));
  for (const [entry, root] of roots) {
    if (root && root !== entry) {
      entry.thread = refOf(root.original);
      root.replies.push(entry);
    } else {
      entry.orphan = !root;
      stream.push(entry);
    }
  }
  return stream;
}

/** The entry itself when it is in no thread, and null when the beginning cannot be found. */
function rootOf(entries: ReadonlyMap<string, Draft>, entry: Draft): Draft | null {
  let at: Draft | undefined = entry;
  for (let hop = 0; at?.thread && hop < MAX_HOPS; hop++) at = entries.get(messageKey(at.thread));
  return at && !at.thread ? at : null;
}
