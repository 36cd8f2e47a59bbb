import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { traces } from '../testing/traces.ts';

const ANN = '02'.repeat(32);
const BEN = '03'.repeat(32);
const CEM = '04'.repeat(32);

test('a room on Ann’s node: Ben and Cem are let in, she removes Ben on her other computer, and ends the room', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-node-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const heard: string[] = [];
  const [node, relay] = await Promise.all([
    startHomeNode(),
    startPublicRelay({ heard: (frame) => void heard.push(frame) }),
  ]);
  onTestFinished(async () => {
    await Promise.all([node.close(), relay.close()]);
  });
  const start = (name: string, link?: string) =>
    startPerson({ relay: relay.url, extraFlags: [node.flag], link, profile: join(profile, name) });
  const [ann, ben, cem] = await Promise.all([
    start('ann', `${ORIGIN}/j/${new URL(node.link()).hash}`),
    start('ben'),
    start('cem'),
  ]);
  await Promise.all([ann.signsIn(ANN), ben.signsIn(BEN), cem.signsIn(CEM)]);

  await ann.clicks('Pair');
  await ann.clicks('Pair node');
  await ann.sees('Node paired.');
  await ann.clicks('Chats');

  await ann.clicks('Start a room');
  await ann.fills('Room name (optional)', 'Choir');
  await ann.fills('Your name', 'Ann');
  await ann.clicks('Start a room');
  await ann.write('Welcome');
  const link = await ann.invites();

  for (const [person, name] of [
    [ben, 'Ben'],
    [cem, 'Cem'],
  ] as const) {
    await person.opens(link);
    await person.sees('This room is hosted on node.example.');
    await person.fills('Your name', name);
    await person.clicks('Request to join');
    await ann.clicks('Let in');
    await person.sees('Welcome');
  }
  await ben.write('Hello');
  await ann.sees('Hello');

  node.mood.answer = () => new Response(null, { status: 404 });
  await ben.sees('Reconnecting to your Quendle node. Your room stays here.');
  await ben.write('Written meanwhile');
  delete node.mood.answer;
  await ann.sees('Written meanwhile');
  const heardOnce = `[...document.querySelectorAll('.msg')].filter(({ innerText }) => innerText.includes('Written meanwhile')).length`;
  expect(await ann.evaluate(heardOnce)).toBe(1);

  const second = await start('second');
  await second.signsIn(ANN);
  await second.clicks('Choir');
  await second.goesOn('Ann');
  await second.sees('Hello');
  await second.clicks('Room info');
  await second.sees('Hosted on node.example · Calls through this node');
  // none of these would let the node's people in, and some would tell others of the room
  expect(await second.screen()).not.toMatch(/^(Relays|Yarnel room routing|Add my phone or another device)$/m);
  await second.clicks('Remove Ben');
  await second.clicks('Remove from room');
  await ben.sees('You were removed from this room');
  await ben.sees('No rooms on this device yet');
  await ann.write('Only the three of us');
  await cem.sees('Only the three of us');

  await ann.clicks('More');
  await ann.clicks('End room for everyone…');
  await ann.clicks('End room');
  for (const each of [second, cem]) await each.sees('No rooms on this device yet');

  const [room = ''] = node.rooms.keys();
  expect(room).toHaveLength(64);
  expect(heard.filter((frame) => frame.includes(room))).toEqual([]);
  await Promise.all([ann, ben, cem, second].map((each) => each.close()));
  expect(await traces(profile, [new URL(link).hash.slice(1), 'Welcome', 'Written meanwhile'])).toEqual([]);
});
