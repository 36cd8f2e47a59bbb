import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { EVERYONE, mentionsOf, type NamedMember } from '../../../../lib/chat/mentions.ts';
import { type ChatMessage, type MessageRef, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { type ReactionIndex, reactionIndex } from '../../../../lib/chat/reactions.ts';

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

/** By `messageKey`. */
export type ReceiptHints = ReadonlyMap<string, string>;

const RECEIPT_WAIT_MS = 30_000;
const REPLY_WAIT_MS = 120_000;

/** What a writer should know about the agents that their messages call: whether these got them, and may still answer. */
export function receiptHints(messages: readonly ChatMessage[], reader: HintReader): ReceiptHints {
  if (reader.agents.length === 0) return new Map();
  const entries = [...buildConversation(messages).byKey].filter(([, { retracted }]) => !retracted);
  const answers = new Set(entries.flatMap(([, { reply, original }]) => (reply ? [answerKey(reply, original)] : [])));
  const reactions = reactionIndex(messages);
  const hints = new Map<string, string>();
  for (const [key, entry] of entries) {
    const { original } = entry;
    if (original.participant !== reader.participant) continue;
    const received = receivers(reactions, original);
    const texts = calledBy(entry, reader)
      .filter((agent) => !answers.has(answerKey(refOf(original), agent)))
      .map((agent) => hintFor(agent, received.has(agent.participant), ageOf(original, reader), reader));
    const hint = texts.filter((text) => text !== null).join(' ');
    if (hint) hints.set(key, hint);
  }
  return hints;
}

const answerKey = (target: MessageRef, { participant }: Pick<ChatMessage, 'participant'>) =>
  `${messageKey(target)} ${participant}`;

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

function receivers(reactions: ReactionIndex, message: ChatMessage): ReadonlySet<string> {
  const thumbsUp = reactions.for(refOf(message)).get('👍') ?? [];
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
