import type { ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { type AgentOwner, ownerIn } from '../../../../lib/room/wire/agent-owner.ts';
import { isSameDay } from '../../../../lib/ui/dates.ts';

const LONGEST_PAUSE_SECONDS = 300;

/** Whether a message stands under the name of the one before it. */
export function continuesGroup(before: ConversationEntry | undefined, entry: ConversationEntry): boolean {
  if (!before || before.retracted || entry.retracted || entry.reply || entry.thread) return false;
  const [first, second] = [before.original, entry.original];
  const pause = second.sentAt - first.sentAt;
  return (
    first.participant === second.participant &&
    first.name === second.name &&
    first.kind === second.kind &&
    second.kind !== 'transcript' &&
    areSame(ownerIn(first), ownerIn(second)) &&
    pause >= 0 &&
    pause < LONGEST_PAUSE_SECONDS &&
    isSameDay(new Date(first.sentAt * 1000), new Date(second.sentAt * 1000))
  );
}

const areSame = (one: AgentOwner | null, other: AgentOwner | null) =>
  one?.principal === other?.principal && one?.strength === other?.strength;
