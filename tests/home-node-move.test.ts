import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { traces } from '../testing/traces.ts';
import { freePort } from '../testing/turn.ts';

const ANN = '02'.repeat(32);

/** The address over which a caller's only connection sends. */
const addressInUse = ({ evaluate }: Caller) =>
  evaluate<string>(`(async () => {
    const connected = opened.filter(({ connectionState }) => connectionState === 'connected');
    if (connected.length !== 1) return '';
    const stats = await connected[0].getStats();
    const { selectedCandidatePairId } = [...stats.values()].find(({ type }) => type === 'transport');
    const { candidateType, port } = stats.get(stats.get(selectedCandidatePairId).localCandidateId);
    return candidateType + ' ' + port;
  })()`);

/** Ann has a node, and a room on a relay with Ben. */
async function roomBesideNode() {
  const [node, relay] = await Promise.all([startHomeNode({ turnPort: await freePort() }), startPublicRelay()]);
  onTestFinished(async () => {
    await Promise.all([node.close(), relay.close()]);
  });
  const profile = await mkdtemp(join(tmpdir(), 'quendle-node-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const start = (name: string, link?: string) =>
    startCaller({ relay: relay.url, extraFlags: [node.flag], link, profile: join(profile, name) });
  const [ann, ben] = await Promise.all([start('ann', `${ORIGIN}/j/${new URL(node.link()).hash}`), start('ben')]);
  await ann.signsIn(ANN);
  await ann.clicks('Pair');
  await ann.clicks('Pair node');
  await ann.sees('Node paired.');
  await ann.clicks('Chats');
  await ann.clicks('Start a room');
  await ann.fills('Room name (optional)', 'Garden');
  await ann.fills('Your name', 'Ann');
  await ann.clicksOn('#roomOnNode');
  await ann.clicks('Start a room');
  await ann.write('The beans are coming up');
  const link = await ann.invites();
  await ben.joins(link, 'Ben');
  await ben.sees('The beans are coming up');
  return {
    ann,
    ben,
    node,
    link,
    profile,
    async move(): Promise<void> {
      await ann.clicks('Room info');
      await ann.clicks('Move to my Quendle node');
      // the first to arrive says so only for a moment, and again once the other one is there
      const told = /This room now uses node\.example for messages and calls\..*Invite/s;
      await Promise.all([ann, ben].map(({ screen }) => expect.poll(screen).toMatch(told)));
    },
  };
}

test('Ann’s room moves to her node with its history, Ben follows, and they call each other over it', async () => {
  const { ann, ben, node, link, profile, move } = await roomBesideNode();
  await move();
  const linkThere = await ann.invites();
  await ben.write('Nice and quiet here');
  await ann.sees('Nice and quiet here');
  await ann.sees('The beans are coming up');

  // a new login is fetched a minute before the end
  node.mood.loginSeconds = 70;
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await expect.poll(() => addressInUse(ann)).toMatch(/^relay /);
  const first = await addressInUse(ann);
  // there is none while one connection takes the other's place
  await expect.poll(() => addressInUse(ann)).toMatch(new RegExp(`^(?!${first}$)relay `));
  await ben.sees('On the call with Ann.');
  await Promise.all([ann.close(), ben.close()]);
  const secrets = [link, linkThere].map((each) => new URL(each).hash.slice(1));
  expect(await traces(profile, [...secrets, 'Nice and quiet here'])).toEqual([]);
});
