import { expect, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startTurnServer } from '../testing/turn.ts';

const ANN = '02'.repeat(32);

/** By which somebody's call goes. Their connection is the same all the while. */
const addressInUse = ({ evaluate }: Caller) =>
  evaluate<string>(`(async () => {
    const connected = opened.filter(({ connectionState }) => connectionState === 'connected');
    if (connected.length !== 1) return '';
    const stats = await connected[0].getStats();
    const { selectedCandidatePairId } = [...stats.values()].find(({ type }) => type === 'transport');
    const { candidateType, port } = stats.get(stats.get(selectedCandidatePairId).localCandidateId);
    return candidateType + ' ' + port;
  })()`);

test('Ann’s room moves to her node with its history, Ben follows, and they call each other over it', async () => {
  const [node, relay] = await Promise.all([startHomeNode(), startPublicRelay()]);
  const turn = await startTurnServer([
    'realm=node.example',
    'listening-ip=127.0.0.1',
    'relay-ip=127.0.0.1',
    'listening-port=3478',
    'use-auth-secret',
    `static-auth-secret=${node.turnSecret}`,
    'allow-loopback-peers',
  ]);
  onTestFinished(async () => {
    await Promise.all([node.close(), relay.close(), turn.close()]);
  });
  const start = (link?: string) => startCaller({ relay: relay.url, extraFlags: [node.flag], link });
  const [ann, ben] = await Promise.all([start(`${ORIGIN}/j/${new URL(node.link()).hash}`), start()]);
  await ann.signsIn(ANN);
  await ann.clicks('Pair');
  await ann.clicks('Pair node');
  await ann.sees('Node paired.');
  await ann.clicks('Chats');
  await ann.startsRoom('Ann', 'Garden');
  await ann.write('The beans are coming up');
  await ben.joins(await ann.invites(), 'Ben');
  await ben.sees('The beans are coming up');

  await ann.clicks('Room info');
  await ann.clicks('Move to my Quendle node');
  for (const each of [ann, ben]) await each.sees('This room now uses node.example for messages and calls.');
  await ben.write('Nice and quiet here');
  await ann.sees('Nice and quiet here');
  await ann.sees('The beans are coming up');

  // a new login is fetched a minute before the end
  node.mood.loginSeconds = 70;
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await expect.poll(() => addressInUse(ann)).toMatch(/^relay /);
  const first = await addressInUse(ann);
  await expect.poll(() => addressInUse(ann)).not.toBe(first);
  expect(await addressInUse(ann)).toMatch(/^relay /);
  await ben.sees('On the call with Ann.');
  await Promise.all([ann.close(), ben.close()]);
});
