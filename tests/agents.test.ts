import { expect, onTestFinished, test } from 'vitest';
import { startAgent } from '../testing/agent.ts';
import { startCaller } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

async function startRelay(): Promise<string> {
  const relay = await startPublicRelay();
  onTestFinished(relay.close);
  return relay.url;
}

test('the context that a person writes for their agents is there when they open it again', async () => {
  const ann = await startPerson({ relay: await startRelay() });
  onTestFinished(ann.close);
  await ann.signsIn('5'.repeat(64));
  await ann.startsRoom('Ann', 'Garden');
  await ann.clicks('Room info');
  await ann.clicks('Context for agents…');
  await ann.clicks('Create collection');
  await ann.fills('Collection name', 'Beds');
  await ann.clicks('Create collection');
  await ann.clicks('New record');
  await ann.fills('Record', 'The beans go south');
  await ann.fills('Source or evidence reference', 'Our walk on Monday');
  await ann.clicks('Save record');
  await ann.sees('The beans go south');
  await ann.clicks('Close');
  await ann.clicks('Context for agents…');
  await ann.sees('The beans go south');
});

test('an agent hears a caller only after the caller has allowed it', async () => {
  const ann = await startCaller({ relay: await startRelay() });
  onTestFinished(ann.close);
  await ann.startsRoom('Ann', 'Garden');
  const agent = await startAgent(await ann.invites());
  onTestFinished(agent.close);
  await ann.sees('1 agent');
  await ann.clicks('Start call');
  const voices = () => ann.evaluate('opened.flatMap((each) => each.getSenders()).filter(({ track }) => track).length');
  await ann.sees('Helper is an agent on this call.');
  expect(await voices()).toBe(0);
  await ann.clicks('Let agents hear me');
  await ann.sees('Agents can hear you');
  await expect.poll(voices).toBe(1);
});

test('a member thanks the person who runs an agent, from a message of the agent', async () => {
  const ann = await startPerson({ relay: await startRelay() });
  onTestFinished(ann.close);
  await ann.startsRoom('Ann', 'Garden');
  const agent = await startAgent(await ann.invites(), { zap: 'robin@example.com' });
  onTestFinished(agent.close);
  await agent.session.chat.send('At your service');
  await ann.sees('At your service');
  await ann.actsOnMessageOf('Helper');
  await ann.clicks('Zap whoever runs Helper');
  await ann.sees('Goes to whoever runs Helper');
  expect(await ann.evaluate(`document.getElementById('zapWallet').href`)).toBe('lightning:robin@example.com');
});
