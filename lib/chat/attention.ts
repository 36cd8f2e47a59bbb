import { mentionsOf, type NamedMember } from './mentions.ts';
import type { ChatMessage } from './message.ts';

/** Who wants something of the reader. */
export type Attention = 'person' | 'agent';

export type Conversation = {
  /** Between two people. */
  readonly direct?: boolean | undefined;
  /** What an agent writes down of a call. */
  readonly minutes?: boolean | undefined;
};

/**
 * Whether a message counts as unread and may ring. What people write always does; an agent must speak to the reader, and
 * calling everyone is not enough.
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
