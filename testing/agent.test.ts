import { expect, onTestFinished, test } from 'vitest';
import { parseControlMessage } from '../lib/chat/control-message.ts';
import { startAgent } from './agent.ts';
import { startRelay } from './relay.ts';
import { startRoomKeeper } from './room-keeper.ts';

test('an agent comes into a room by its link, and members call it in and send it away', async () => {
  const relay = await startRelay();
  onTestFinished(relay.close);
  const keeper = await startRoomKeeper(relay.url);
  onTestFinished(keeper.close);
  const { participant: host, session, close } = await startAgent(keeper.link);
  onTestFinished(close);
  const heard = () =>
    session
      .channel('control')
      .messages()
      .map(({ text }) => parseControlMessage(text));
  const running = () => heard().findLast((said) => said?.op === 'catalogue')?.running.length;

  await expect.poll(running).toBe(0);
  await keeper.says({ op: 'invite', host, agent: 'helper' });
  await expect.poll(running).toBe(1);
  expect(heard()).toContainEqual(expect.objectContaining({ op: 'invited', host }));
  await keeper.says({ op: 'dismiss', host, agent: 'helper' });
  await expect.poll(running).toBe(0);
});
