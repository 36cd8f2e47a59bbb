import { mentionsOf, type NamedMember } from './mentions.ts';
import type { ChatMessage } from './message.ts';

/** Whether a person or an agent addresses the reader. */
export type Attention = 'person' | 'agent';

export type Conversation = {
  /** The conversation is a private one between two people. */
  readonly direct?: boolean | undefined;
  /** The agent has written the minutes of a call. */
  readonly minutes?: boolean | undefined;
};

/**
 * Whether a message counts as unread and may cause a notice. Messages of people always do. An agent must address the reader,
 * and a call to everyone is not enough.
 */
export function attentionKind(
  message: ChatMessage,
  me: string,
  members: readonly NamedMember[],
  { direct, minutes }: Conversation = {},
): Attention | null {
  const { participant, owner, ownerClaim, reply } = message;
  if (participant === me) return null;
  const isAgent = owner || ownerClaim || members.some((member) => member.participant === participant && member.agent);
  if (!isAgent) return 'person';
  const isForReader = direct || minutes || reply?.participant === me;
  return isForReader || mentionsOf(message, members).includes(me) ? 'agent' : null;
}
