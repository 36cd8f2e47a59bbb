import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, compareMessages, messageKey, refOf } from '../../../../lib/chat/message.ts';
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
  readonly retracted: boolean;
  /** How often its sender has corrected it. */
  readonly edits: number;
  /** Whole seconds. */
  readonly sentAt: number;
  readonly time: string;
};

export type LogReader = {
  /** Whose screen it is. */
  readonly participant: string;
  readonly label: PersonLabel;
  readonly nowMs: number;
};

export function messageRows(messages: readonly ChatMessage[], reader: LogReader): readonly MessageRow[] {
  const entries = [...buildConversation(messages).byKey.values()].sort((a, b) =>
    compareMessages(a.original, b.original),
  );
  return entries.map((entry, index) => rowOf(entry, entries[index - 1], reader));
}

function rowOf(entry: ConversationEntry, before: ConversationEntry | undefined, reader: LogReader): MessageRow {
  const { original, shown, retracted, edited, edits } = entry;
  const { participant, name, sentAt } = original;
  return {
    key: messageKey(refOf(original)),
    participant,
    mine: participant === reader.participant,
    continuation: continuesGroup(before, entry),
    name: reader.label(participant, name),
    text: shown.text,
    retracted,
    // a correction whose original is not held here stands as the message itself
    edits: edited ? Math.max(1, edits.length) : 0,
    sentAt,
    time: formatExactTime(sentAt, reader.nowMs),
  };
}
