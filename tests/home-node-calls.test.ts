import { expect, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { freePort } from '../testing/turn.ts';

/** How much sound a caller has received until now, and from how many others. */
const heard = ({ evaluate }: Caller) =>
  evaluate<{ readonly from: number; readonly bytes: number }>(`(async () => {
    const connected = opened.filter(({ connectionState }) => connectionState === 'connected');
    const stats = await Promise.all(connected.map((each) => each.getStats()));
    const received = stats.flatMap((each) => [...each.values()].filter(({ type }) => type === 'inbound-rtp'));
    return { from: connected.length, bytes: received.reduce((sum, { bytesReceived }) => sum + bytesReceived, 0) };
  })()`);

/** Waits until a caller is connected with so many others, and has heard more of them than at this moment. */
async function hears(person: Caller, others: number): Promise<void> {
  await expect.poll(async () => (await heard(person)).from).toBe(others);
  const { bytes } = await heard(person);
  await expect.poll(async () => (await heard(person)).bytes).toBeGreaterThan(bytes);
}

test('a call over Ann’s node outlives its logins and a restart of its TURN server, and goes on without the member whom she removes', async () => {
  const [node, relay] = await Promise.all([startHomeNode({ turnPort: await freePort() }), startPublicRelay()]);
  onTestFinished(async () => {
    await Promise.all([node.close(), relay.close()]);
  });
  const start = (link?: string) => startCaller({ relay: relay.url, extraFlags: [node.flag], link });
  const people = await Promise.all([start(`${ORIGIN}/j/${new URL(node.link()).hash}`), start(), start()]);
  const [ann, ben, cem] = people;
  await ann.signsIn('02'.repeat(32));
  await ann.clicks('Pair');
  await ann.clicks('Pair node');
  await ann.sees('Node paired.');
  await ann.clicks('Chats');
  await ann.clicks('Start a room');
  await ann.fills('Your name', 'Ann');
  await ann.clicks('Start a room');
  await ann.write('Welcome');
  const link = await ann.invites();
  for (const [person, name] of [
    [ben, 'Ben'],
    [cem, 'Cem'],
  ] as const) {
    await person.opens(link);
    await person.fills('Your name', name);
    await person.clicks('Request to join');
    await ann.clicks('Let in');
    await person.sees('Welcome');
  }

  // a new one is fetched a minute before the end
  node.mood.loginSeconds = 70;
  let logins = 0;
  node.mood.answer = (path, deed) => {
    if (path === '/v1/credentials') logins += 1;
    return deed();
  };
  await ann.clicks('Start call');
  for (const each of [ben, cem]) await each.clicks('Join call');
  await expect.poll(() => logins).toBeGreaterThan(3 * people.length);
  for (const each of people) await hears(each, 2);
  for (const name of ['More call controls', 'Connection details…']) await ben.clicks(name);
  await ben.sees('Room node TURN relay · ');
  await ben.sees('Quendle room node · ');
  await ben.clicks('Close Connection details');

  await node.restartsCalls();
  for (const each of people) await hears(each, 2);

  await ann.clicks('Room info');
  await ann.clicks('Remove Cem');
  await ann.clicks('Remove from room');
  await cem.sees('You were removed from this room');
  for (const each of [ann, ben]) await hears(each, 1);
  expect((await heard(cem)).from).toBe(0);
  await Promise.all(people.map((each) => each.close()));
});
