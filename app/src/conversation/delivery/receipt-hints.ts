import type { ConversationEntry, ConversationView } from '../../../../lib/chat/conversation-view.ts';
import { EVERYONE, mentionsOf, type NamedMember } from '../../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { groupReactions } from '../../../../lib/chat/reactions.ts';

export type CalledAgent = {
  readonly participant: string;
  /** It confirms what is said to it. */
  readonly requestReceipts?: boolean;
};

export type HintReader = {
  /** The writer. */
  readonly participant: string;
  /** Also those who have left. */
  readonly agents: readonly CalledAgent[];
  /** Who is here now. */
  readonly present: ReadonlySet<string>;
  /** Everybody whom a text may name. */
  readonly people: readonly NamedMember[];
  label(participant: string): string;
  readonly nowMs: number;
};

/** By the `key` of the message. */
export type ReceiptHints = ReadonlyMap<string, string>;

const RECEIPT_WAIT_MS = 30_000;
const REPLY_WAIT_MS = 120_000;

/** What a writer should know about the agents that these messages call: whether they got them, and may still answer. */
export function receiptHints(
  entries: readonly ConversationEntry[],
  conversation: Pick<ConversationView, 'answersTo'>,
  reader: HintReader,
): ReceiptHints {
  const hints = new Map<string, string>();
  if (reader.agents.length === 0) return hints;
  for (const entry of entries) {
    const { key, original, retracted } = entry;
    // what is known by its correction alone was said long ago
    if (original.participant !== reader.participant || retracted || original.replaces !== undefined) continue;
    const called = calledBy(entry, reader);
    if (called.length === 0) continue;
    const answers = conversation.answersTo(key).filter((answer) => !answer.retracted);
    const answered = new Set(answers.map((answer) => answer.original.participant));
    const received = receivers(entry);
    const texts = called
      .filter(({ participant }) => !answered.has(participant))
      .map((agent) => hintFor(agent, received.has(agent.participant), ageOf(original, reader), reader));
    const hint = texts.filter((text) => text !== null).join(' ');
    if (hint) hints.set(key, hint);
  }
  return hints;
}

const ageOf = ({ sentAt, sentAtMs }: ChatMessage, { nowMs }: HintReader) => nowMs - (sentAtMs ?? sentAt * 1000);

/** One that has left is called only by whoever picked it: a name in a text may have meant somebody else. */
function calledBy({ shown }: ConversationEntry, { participant: writer, agents, present, people }: HintReader) {
  const named = mentionsOf(shown, people);
  return agents.filter(
    ({ participant }) =>
      participant !== writer &&
      (present.has(participant) || shown.mentions?.includes(participant)) &&
      (named.includes(participant) || named.includes(EVERYONE)),
  );
}

function receivers({ about }: ConversationEntry): ReadonlySet<string> {
  const thumbsUp = groupReactions(about).get('👍') ?? [];
  const confirming = thumbsUp.filter(({ reaction }) => reaction.active && reaction.receipt === 'received');
  return new Set(confirming.map(({ participant }) => participant));
}

function hintFor(agent: CalledAgent, hasReceived: boolean, ageMs: number, reader: HintReader): string | null {
  const name = reader.label(agent.participant);
  if (hasReceived) {
    const next =
      ageMs < REPLY_WAIT_MS ? 'A reply may still be pending.' : 'Check the conversation for a reply before retrying.';
    return `${name} received this. ${next}`;
  }
  if (!agent.requestReceipts) return null;
  if (!reader.present.has(agent.participant)) return `${name} is not currently connected. Retry when they return.`;
  return ageMs < RECEIPT_WAIT_MS
    ? `Waiting for ${name} to receive this…`
    : `No receipt from ${name} yet. Check their connection or retry.`;
}
