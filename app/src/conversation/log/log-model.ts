import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import {
  buildConversation,
  type ConversationEntry,
  type ConversationView,
} from '../../../../lib/chat/conversation-view.ts';
import { EVERYONE, mentionsOf, type NamedMember } from '../../../../lib/chat/mentions.ts';
import { type ChatMessage, compareMessages, messageKey } from '../../../../lib/chat/message.ts';
import { groupReactions } from '../../../../lib/chat/reactions.ts';
import { countCorrections } from '../../../../lib/chat/take-back.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { ownerIn } from '../../../../lib/room/wire/agent-owner.ts';
import { formatClock } from '../../../../lib/ui/dates.ts';
import { isOneself, keysOf, type Oneself } from '../oneself.ts';
import { type ShownArtwork, wordsAndArtwork } from '../text/artwork.ts';
import { replySnippet } from '../text/message-words.ts';
import { continuesGroup } from './group-rule.ts';
import type { PersonLabel } from './person-label.ts';
import { type WorksFor, worksFor } from './works-for.ts';

/** One message as it stands in the log. */
export type MessageRow = {
  readonly key: string;
  readonly participant: string;
  /** The reader wrote it, maybe as a guest before they signed in. */
  readonly mine: boolean;
  /** Others take a correction only from the key that wrote the message. */
  readonly canChange: boolean;
  /** It stands under the name of the row before it. */
  readonly continuation: boolean;
  readonly name: string;
  /** A program, not a person. */
  readonly isAgent: boolean;
  readonly worksFor: WorksFor | null;
  /** Whose speech it writes down. Null for a message. */
  readonly speaker: string | null;
  /** Empty where its stickers and GIFs say everything. */
  readonly text: string;
  readonly artwork: readonly ShownArtwork[];
  readonly attachments: readonly AttachmentRef[];
  readonly retracted: boolean;
  /** How often its sender has corrected it. */
  readonly edits: number;
  readonly sentAt: Seconds;
  /** How it came here. Undefined until a relay has it. */
  readonly lane: ChatMessage['lane'];
  /** The time of day at which it was sent. */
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
  readonly people: readonly {
    readonly participant: string;
    readonly name: string;
    readonly sentAt: Seconds;
    readonly received: boolean;
  }[];
};

/** Whose screen it is. */
export type LogReader = Oneself & {
  /** All people who are here or have written. */
  readonly people: readonly NamedMember[];
  readonly label: PersonLabel;
  readonly nowMs: number;
};

/** Most rows have none, and are known by it to be the same as before. */
const NONE: readonly never[] = [];

/** What a row depends on beside its own entry. */
type RowSource = {
  readonly before: ConversationEntry | undefined;
  /** What it answers. */
  readonly quoted: ConversationEntry | undefined;
  readonly reader: LogReader;
};

/** Each stays good for as long as its entry and its sources are the same objects. */
const made = new WeakMap<ConversationEntry, { readonly source: RowSource; readonly row: MessageRow }>();

/** Everything that stands in a conversation, oldest first. */
export function messageRows(messages: readonly ChatMessage[], reader: LogReader): readonly MessageRow[] {
  const conversation = buildConversation(messages);
  return rowsOf([...conversation.byKey.values()], undefined, conversation, reader);
}

/** Some entries that follow on each other. `before` is the one above them. */
export const rowsOf = (
  entries: readonly ConversationEntry[],
  before: ConversationEntry | undefined,
  conversation: Pick<ConversationView, 'named'>,
  reader: LogReader,
): readonly MessageRow[] =>
  entries.map((entry, index) => {
    const target = entry.reply ?? entry.thread;
    const quoted = target && conversation.named(target);
    return rowOf(entry, { before: entries[index - 1] ?? before, quoted, reader });
  });

function rowOf(entry: ConversationEntry, source: RowSource): MessageRow {
  const known = made.get(entry);
  const { before, quoted, reader } = known?.source ?? {};
  if (known && before === source.before && quoted === source.quoted && reader === source.reader) return known.row;

  // names change, and words for a time take the engine longer than all the rest
  const row = makeRow(entry, source, known?.row.time ?? formatClock(entry.original.sentAt));
  made.set(entry, { source, row });
  return row;
}

function makeRow(entry: ConversationEntry, { before, quoted, reader }: RowSource, time: string): MessageRow {
  const { key, original, shown, retracted, edited } = entry;
  const { participant, name, sentAt } = original;
  const owner = ownerIn(original);
  const mine = isOneself(reader, participant);
  const named = retracted ? NONE : mentionsOf(shown, reader.people);
  const isForReader = !mine && [...keysOf(reader), EVERYONE].some((each) => named.includes(each));
  return {
    key,
    participant,
    mine,
    canChange: participant === reader.participant,
    continuation: continuesGroup(before, entry),
    name: reader.label(participant, name),
    isAgent: owner !== null || reader.people.some((person) => person.participant === participant && person.agent),
    worksFor: owner && worksFor(owner, reader.label),
    speaker: original.kind === 'transcript' ? speakerOf(original, reader) : null,
    ...(shown.artwork && !retracted ? wordsAndArtwork(shown) : { text: shown.text, artwork: NONE }),
    attachments: (!retracted && shown.attachments) || NONE,
    retracted,
    // a correction whose original is not held here stands as the message itself
    edits: edited ? Math.max(1, countCorrections(entry)) : 0,
    sentAt,
    lane: original.lane,
    time,
    quote: retracted ? null : quoteOf(entry, quoted, reader),
    mentions: namesOf(named, reader.people),
    ownNames: isForReader ? namesOf(keysOf(reader), reader.people) : null,
    reactions: retracted ? NONE : marksOf(entry, reader),
  };
}

const speakerOf = ({ speaker }: ChatMessage, { label }: LogReader) => (speaker ? label(speaker) : 'somebody');

function namesOf(participants: readonly string[], people: readonly NamedMember[]): readonly string[] {
  if (participants.length === 0) return NONE;
  const names = people.filter(({ participant }) => participants.includes(participant)).map(({ name }) => name);
  return names.filter((name) => name !== null);
}

function quoteOf(
  { reply, thread }: ConversationEntry,
  quoted: ConversationEntry | undefined,
  reader: LogReader,
): Quote | null {
  const target = reply ?? thread;
  if (!target) return null;
  const isOwn = isOneself(reader, target.participant);
  return {
    key: quoted?.key ?? messageKey(target),
    state: !quoted ? 'missing' : quoted.retracted ? 'deleted' : 'ready',
    author: isOwn ? 'You' : reader.label(target.participant, quoted?.original.name),
    snippet: quoted && !quoted.retracted ? replySnippet(quoted.shown) : '',
  };
}

/** The message as all members know it: a correction may stand in for a message that is not held here. */
export const asFirstSent = (message: ChatMessage): ChatMessage =>
  message.replaces === undefined ? message : { ...message, id: message.replaces };

function marksOf({ about }: ConversationEntry, reader: LogReader): readonly ReactionMark[] {
  const { participant, label } = reader;
  const marks: ReactionMark[] = [];
  for (const [emoji, said] of groupReactions(about)) {
    const active = said.filter(({ reaction }) => reaction.active);
    if (active.length === 0) continue;
    const people = active.toSorted(compareMessages).map((each) => ({
      participant: each.participant,
      name: label(each.participant, each.name) + (isOneself(reader, each.participant) ? ' (you)' : ''),
      sentAt: each.sentAt,
      received: each.reaction.receipt === 'received',
    }));
    marks.push({ emoji, mine: active.some((each) => each.participant === participant), people });
  }
  return marks.length ? marks : NONE;
}
