import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { EVERYONE, mentionsOf, type NamedMember } from '../../../../lib/chat/mentions.ts';
import { type ChatMessage, compareMessages, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { type ReactionIndex, reactionIndex } from '../../../../lib/chat/reactions.ts';
import { unsaidArtwork } from '../text/artwork.ts';
import { replySnippet } from '../text/message-words.ts';
import { continuesGroup } from './group-rule.ts';
import { formatExactTime } from './message-time.ts';
import type { PersonLabel } from './person-label.ts';

/** One message as it stands in the log. */
export type MessageRow = {
  readonly key: string;
  readonly participant: string;
  readonly mine: boolean;
  /** It stands under the name of the row before it. */
  readonly continuation: boolean;
  readonly name: string;
  readonly text: string;
  /** Words for its stickers and GIFs. */
  readonly artwork: string;
  readonly attachments: readonly AttachmentRef[];
  readonly retracted: boolean;
  /** How often its sender has corrected it. */
  readonly edits: number;
  /** Whole seconds. */
  readonly sentAt: number;
  readonly time: string;
  /** What it answers. */
  readonly quote: Quote | null;
  /** The people whom it names, as they are written in it. */
  readonly mentions: readonly string[];
  /** The reader's own, when it names them or everyone. */
  readonly ownNames: readonly string[] | null;
  readonly reactions: readonly ReactionMark[];
};

export type Quote = {
  readonly key: string;
  readonly state: 'ready' | 'deleted' | 'missing';
  readonly author: string;
  readonly snippet: string;
};

export type ReactionMark = {
  readonly emoji: string;
  readonly mine: boolean;
  /** The first who reacted stands first. */
  readonly people: readonly { readonly name: string; readonly sentAt: number; readonly received: boolean }[];
};

export type LogReader = {
  /** Whose screen it is. */
  readonly participant: string;
  /** Everybody who is here or has written. */
  readonly people: readonly NamedMember[];
  readonly label: PersonLabel;
  readonly nowMs: number;
};

type Log = { readonly entries: ReadonlyMap<string, ConversationEntry>; readonly reactions: ReactionIndex };

/** Most rows have none, and are known by it to be the same as before. */
const NONE: readonly never[] = [];

export function messageRows(messages: readonly ChatMessage[], reader: LogReader): readonly MessageRow[] {
  const log = { entries: buildConversation(messages).byKey, reactions: reactionIndex(messages) };
  const entries = [...log.entries.values()].sort((a, b) => compareMessages(a.original, b.original));
  return entries.map((entry, index) => rowOf(entry, entries[index - 1], log, reader));
}

function rowOf(
  entry: ConversationEntry,
  before: ConversationEntry | undefined,
  log: Log,
  reader: LogReader,
): MessageRow {
  const { original, shown, retracted, edited, edits } = entry;
  const { participant, name, sentAt } = original;
  const mine = participant === reader.participant;
  const named = retracted ? NONE : mentionsOf(shown, reader.people);
  const isForReader = !mine && (named.includes(reader.participant) || named.includes(EVERYONE));
  return {
    key: messageKey(refOf(original)),
    participant,
    mine,
    continuation: continuesGroup(before, entry),
    name: reader.label(participant, name),
    text: shown.text,
    artwork: unsaidArtwork(shown.artwork ?? NONE, shown.text),
    attachments: (!retracted && shown.attachments) || NONE,
    retracted,
    // a correction whose original is not held here stands as the message itself
    edits: edited ? Math.max(1, edits.length) : 0,
    sentAt,
    time: formatExactTime(sentAt, reader.nowMs),
    quote: retracted ? null : quoteOf(entry, log, reader),
    mentions: namesOf(named, reader.people),
    ownNames: isForReader ? namesOf([reader.participant], reader.people) : null,
    reactions: retracted ? NONE : marksOf(original, log, reader),
  };
}

function namesOf(participants: readonly string[], people: readonly NamedMember[]): readonly string[] {
  if (participants.length === 0) return NONE;
  const names = people.filter(({ participant }) => participants.includes(participant)).map(({ name }) => name);
  return names.filter((name) => name !== null);
}

function quoteOf({ reply, thread }: ConversationEntry, { entries }: Log, reader: LogReader): Quote | null {
  const target = reply ?? thread;
  if (!target) return null;
  const quoted = entries.get(messageKey(target));
  const isOwn = target.participant === reader.participant;
  return {
    key: messageKey(quoted ? refOf(quoted.original) : target),
    state: !quoted ? 'missing' : quoted.retracted ? 'deleted' : 'ready',
    author: isOwn ? 'You' : reader.label(target.participant, quoted?.original.name),
    snippet: quoted && !quoted.retracted ? replySnippet(quoted.shown) : '',
  };
}

/** As everybody knows it: a correction may stand in for a message that is not held here. */
export const asFirstSent = (message: ChatMessage): ChatMessage =>
  message.replaces === undefined ? message : { ...message, id: message.replaces };

function marksOf(message: ChatMessage, { reactions }: Log, { participant, label }: LogReader): readonly ReactionMark[] {
  const marks: ReactionMark[] = [];
  for (const [emoji, said] of reactions.for(refOf(asFirstSent(message)))) {
    const active = said.filter(({ reaction }) => reaction.active);
    if (active.length === 0) continue;
    const people = active.toSorted(compareMessages).map((each) => ({
      name: label(each.participant, each.name) + (each.participant === participant ? ' (you)' : ''),
      sentAt: each.sentAt,
      received: each.reaction.receipt === 'received',
    }));
    marks.push({ emoji, mine: active.some((each) => each.participant === participant), people });
  }
  return marks.length ? marks : NONE;
}
