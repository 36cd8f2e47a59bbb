import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import type { RelaySocket } from '../lib/nostr/relay-client.ts';
import { startCallRelayNode } from '../testing/call-relay-node.ts';
import { type Caller, startCaller } from '../testing/caller.ts';
import { buildWirrelNode, hostingWith } from '../testing/hosting.ts';
import type { PersonOptions } from '../testing/person.ts';
import { startStun } from '../testing/stun.ts';
import { certificate } from '../testing/tls.ts';
import { startTurn } from '../testing/turn.ts';
import { RELAY_NAME } from '../testing/wirrel-node-program.ts';

const stun = await startStun();
afterAll(stun.close);

/** The local relay, under the name by which call-relay nodes find it. */
const RELAY = inject('relay').replace('127.0.0.1', RELAY_NAME);

async function person(options: Partial<PersonOptions> = {}): Promise<Caller> {
  const started = await startCaller({ relay: RELAY, stun: stun.url, ...options });
  onTestFinished(started.close);
  return started;
}

async function hidesAddress({ clicks, clicksOn, sees }: Caller): Promise<void> {
  for (const name of ['Settings', 'Calls']) await clicks(name);
  await sees('Hide my IP address on calls');
  await clicksOn('#hideIp');
  await clicks('Chats');
}

const connected = ({ evaluate }: Caller) =>
  evaluate<number>(`opened.filter(({ connectionState }) => connectionState === 'connected').length`);

test('friends who hide their addresses call each other over the computer of a third one, until that one stops it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-hosted-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const hosting = await hostingWith(buildWirrelNode(folder), folder);
  const [ann, ben, cem, dan] = await Promise.all([
    person({ ...(hosting && { hosting }) }),
    person(),
    person(),
    person(),
  ]);
  await ann.signsIn(nsecEncode(generateSecretKey()));
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  for (const name of ['Settings', 'Calls', 'Call relay on this computer', 'Turn on…', 'Turn on'])
    await ann.clicks(name);
  await ann.sees('Running on this computer');
  for (const name of ['Back', 'Public call relays']) await ann.clicks(name);
  await ann.sees('Find public call relays');
  await ann.clicksOn('#publicRelays');
  await ann.sees('You have your own relay, so public call relays aren’t looked up.');
  for (const name of ['Back', 'Call relay on this computer']) await ann.clicks(name);
  await dan.joins(link, 'Dan');
  // on a busy machine the other device may be asked before it listens
  const check = async () => {
    for (const name of ['Check from another device…', 'Check']) await ann.clicks(name);
    await expect.poll(ann.screen).toMatch(/No answer from Dan|Dan is on the same network/);
    return ann.screen();
  };
  await expect.poll(check).toContain('Dan is on the same network as this computer.');

  for (const [each, name] of [
    [ben, 'Ben'],
    [cem, 'Cem'],
  ] as const) {
    await hidesAddress(each);
    await each.joins(link, name);
  }
  await ben.sees('4 here');
  await ben.clicks('Start call');
  await ben.clicks('Use relay');
  await ben.sees('On the call. Just you.');
  await cem.clicks('Join call');
  await cem.clicks('Use relay');
  for (const each of [ben, cem]) await expect.poll(() => connected(each)).toBe(1);
  for (const name of ['More call controls', 'Connection details…']) await ben.clicks(name);
  await ben.sees('TURN relay · 127.0.0.1');
  await ben.clicks('Close Connection details');

  await hidesAddress(dan);
  await dan.clicks('Join call');
  await dan.clicks('Use relay');
  for (const each of [ben, cem, dan]) await expect.poll(() => connected(each)).toBe(2);

  await ann.sees('In use now');
  await ann.clicks('Stop');
  await ann.sees('Turn on…');
  await expect.poll(() => connected(ben)).toBe(0);
});

/** A call relay that stands at home, and belongs to the person who opens its link. */
async function startNode() {
  const secret = 'of the node';
  const turn = await startTurn({ secret });
  const node = startCallRelayNode({
    secretKey: generateSecretKey(),
    relays: [RELAY],
    turn: { urls: ['udp', 'tcp'].map((transport) => `${turn.url}?transport=${transport}`), secret },
    openSocket(url) {
      const socket = new WebSocket(url.replace(RELAY_NAME, '127.0.0.1'), { ca: certificate().cert });
      socket.on('error', () => {}); // it closes, and is dialled again
      return socket as unknown as RelaySocket;
    },
  });
  onTestFinished(async () => {
    node.close();
    await turn.close();
  });
  return node;
}

test('Ann lends her paired call relay to her rooms from each of her devices, until one of them unpairs it', async () => {
  const node = await startNode();
  const link = node.link();
  const [ann, phone, ben, cem] = await Promise.all([person({ link }), person(), person(), person()]);
  await ann.sees('This pairing stays on this device.');
  await ann.clicks('Cancel');
  const key = nsecEncode(generateSecretKey());
  await ann.signsIn(key);
  for (const name of ['Settings', 'Calls', 'Your Wirrel node']) await ann.clicks(name);
  await ann.fills('Pairing link from Wirrel', link);
  await ann.clicks('Pair');
  await ann.sees('Your Wirrel node will help connect your calls in every room.');
  await ann.clicks('Pair Wirrel');
  await ann.sees('Wirrel paired for your Nostr account.');
  await ann.sees('Paired with your Wirrel node');
  await ann.clicks('Chats');

  await ann.startsRoom('Ann', 'Choir');
  const invitation = await ann.invites();
  await hidesAddress(ben);
  await ben.joins(invitation, 'Ben');
  await ann.sees('2 here');
  await ben.clicks('Start call');
  await ben.clicks('Use relay');
  await ben.sees('On the call. Just you.');
  await ann.clicks('Join call');
  for (const each of [ann, ben]) await expect.poll(() => connected(each)).toBe(1);
  for (const name of ['More call controls', 'Connection details…']) await ben.clicks(name);
  await ben.sees('TURN relay · 127.0.0.1');

  await phone.signsIn(key);
  for (const name of ['Settings', 'Calls', 'Your Wirrel node']) await phone.clicks(name);
  await phone.sees('Paired with your Wirrel node');
  await phone.clicks('Unpair…');
  await phone.clicks('Unpair Wirrel');
  await phone.sees('Wirrel unpaired. Existing relay access expires within five minutes.');
  for (const name of ['Settings', 'Calls']) await ann.clicks(name);
  await ann.sees('Not paired');
  await hidesAddress(cem);
  await cem.joins(invitation, 'Cem');
  await cem.clicks('Join call');
  await cem.sees('This room has no usable TURN relay.');
});
