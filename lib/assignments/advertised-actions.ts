import type { AgentAction } from '../chat/agent-actions.ts';
import { parseControlMessage } from '../chat/control-message.ts';
import type { ChatMessage } from '../chat/message.ts';
import { isPlainMessage } from '../chat/message.ts';
import type { Seconds } from '../flow/clock.ts';
/** How long an agent's offer counts, and after how long the agent is asked again. */
export type OfferPace = { readonly lastSeconds: Seconds; readonly askAgainSeconds: number };

export const PROMPT_OFFERS: OfferPace = { lastSeconds: 300, askAgainSeconds: 240 };
/** A question and its answer may take ten minutes each in a quiet room. */
export const QUIET_OFFERS: OfferPace = { lastSeconds: 3600, askAgainSeconds: 1800 };

/** The most that two devices' clocks may differ. */
const SKEW_SECONDS = 60;
const MOST_ACTIONS = 8;

/** The actions that an agent offers, from its device's last message on the room's control channel. `now` in whole seconds. */
export function advertisedActions(
  control: readonly ChatMessage[],
  agent: { readonly participant: string; readonly device: string },
  now: Seconds,
  { lastSeconds }: OfferPace,
): readonly AgentAction[] {
  const said = control.flatMap((message) => {
    const { participant, device, sentAt, text } = message;
    const isTheirs = participant === agent.participant && device === agent.device && isPlainMessage(message);
    if (!isTheirs || sentAt < now - lastSeconds || sentAt > now + SKEW_SECONDS) return [];
    const operation = parseControlMessage(text);
    return operation?.op === 'catalogue' && operation.host === participant
      ? [{ sentAt, agents: operation.agents }]
      : [];
  });
  const latest = Math.max(...said.map(({ sentAt }) => sentAt));
  const [last, ...others] = said.filter(({ sentAt }) => sentAt === latest).map(({ agents }) => agents);
  // two messages of one second have no order
  if (!last || others.some((agents) => JSON.stringify(agents) !== JSON.stringify(last))) return [];
  const actions = last.flatMap((each) => each.actions ?? []);
  return [...new Map(actions.toReversed().map((action) => [action.id, action])).values()]
    .reverse()
    .slice(0, MOST_ACTIONS);
}
