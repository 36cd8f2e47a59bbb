/*
 * Checks which catalogue messages on a control channel count as an agent's current offer, and
 * which actions come out of them. Messages are built around a fixed time, so each age limit can be
 * tested one second past its edge.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../chat/message.ts';
import { advertisedActions, PROMPT_OFFERS, QUIET_OFFERS } from './advertised-actions.ts';

const [robin, device, wren] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const NOW = 1_767_225_600;

const action = (id: string) => ({ id, label: id, description: 'One page', inputs: [] });
const agentWith = (id: string, ...actions: readonly string[]) => ({ id, name: id, actions: actions.map(action) });

/**
 * The host in the text stays robin even when `more` changes the sender, so those cases differ in
 * one field alone. The time also serves as the id.
 */
function says(sentAt: number, agents: readonly object[], more: Partial<ChatMessage> = {}): ChatMessage {
  const text = JSON.stringify({ op: 'catalogue', host: robin, name: 'Robin', agents, running: [] });
  return { id: `${sentAt}`, participant: robin, device, text, sentAt, ...more } as ChatMessage;
}
const offered = (...messages: readonly ChatMessage[]) =>
  advertisedActions(messages, { participant: robin, device }, NOW, PROMPT_OFFERS).map(({ id }) => id);

test('an agent offers the actions that it named last, each once', () => {
  // Both agents name draw, which is kept once at its first place. The message from a second
  // earlier is replaced as a whole, so old is gone.
  const now = says(NOW, [agentWith('one', 'sum', 'draw'), agentWith('two', 'draw', 'read')]);
  expect(offered(says(NOW - 1, [agentWith('one', 'old')]), now)).toEqual(['sum', 'draw', 'read']);
});

test('in a quiet room an agent’s offer lasts longer than a question and its answer take', () => {
  // 1200 seconds is past the 300 of PROMPT_OFFERS but within the 3600 of QUIET_OFFERS.
  const said = [says(NOW - 1200, [agentWith('one', 'sum')])];
  const actions = advertisedActions(said, { participant: robin, device }, NOW, QUIET_OFFERS);
  expect(actions.map(({ id }) => id)).toEqual(['sum']);
});

test.each([
  ['too long ago', [says(NOW - 301, [agentWith('one', 'sum')])]],
  ['ahead of its time', [says(NOW + 61, [agentWith('one', 'sum')])]],
  ['by another participant', [says(NOW, [agentWith('one', 'sum')], { participant: wren })]],
  ['from another device', [says(NOW, [agentWith('one', 'sum')], { device: wren })]],
  ['twice in one second', [says(NOW, [agentWith('one', 'sum')]), says(NOW, [agentWith('one', 'draw')])]],
])('an offer does not count that was made %s', (_how, messages) => {
  expect(offered(...messages)).toEqual([]);
});
