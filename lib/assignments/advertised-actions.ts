import type { AgentAction } from '../chat/agent-actions.ts';
import { parseControlMessage } from '../chat/control-message.ts';
import type { ChatMessage } from '../chat/message.ts';
import { isPlainMessage } from '../chat/message.ts';

/** What somebody said earlier may hold no more. */
export const ACTIONS_LAST_SECONDS = 300;
/** By how much clocks may differ. */
const SKEW_SECONDS = 60;
const MOST_ACTIONS = 8;

/** What an agent offers to do on that device, by what it said last on the room's control channel. `now` in whole seconds. */
export function advertisedActions(
  control: readonly ChatMessage[],
  agent: { readonly participant: string; readonly device: string },
  now: number,
): readonly AgentAction[] {
  const said = control.flatMap((message) => {
    const { participant, device, sentAt, text } = message;
    const isTheirs = participant === agent.participant && device === agent.device && isPlainMessage(message);
    if (!isTheirs || sentAt < now - ACTIONS_LAST_SECONDS || sentAt > now + SKEW_SECONDS) return [];
    const operation = parseControlMessage(text);
    return operation?.op === 'catalogue' && operation.host === participant
      ? [{ sentAt, agents: operation.agents }]
      : [];
  });
  const latest = Math.max(...said.map(({ sentAt }) => sentAt));
  const [last, ...others] = said.filter(({ sentAt }) => sentAt === latest).map(({ agents }) => agents);
  // nobody can tell which of two came later
  if (!last || others.some((agents) => JSON.stringify(agents) !== JSON.stringify(last))) return [];
  const actions = last.flatMap((each) => each.actions ?? []);
  return [...new Map(actions.toReversed().map((action) => [action.id, action])).values()]
    .reverse()
    .slice(0, MOST_ACTIONS);
}
