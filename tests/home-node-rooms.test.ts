import { expect, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

const ANN = '02'.repeat(32);
const BEN = '03'.repeat(32);

test('a room on Ann’s node: Ben is let in, she removes him on her other computer, and ends the room', async () => {
  const heard: string[] = [];
  const [node, relay] = await Promise.all([
    startHomeNode(),
    startPublicRelay({ heard: (frame) => void heard.push(frame) }),
  ]);
  onTestFinished(async () => {
    await Promise.all([node.close(), relay.close()]);
  });
  const start = (link?: string) => startPerson({ relay: relay.url, extraFlags: [node.flag], link });
  const [ann, ben] = await Promise.all([start(`${ORIGIN}/j/${new URL(node.link()).hash}`), start()]);
  await Promise.all([ann.signsIn(ANN), ben.signsIn(BEN)]);

  await ann.clicks('Pair');
  await ann.clicks('Pair node');
  await ann.sees('Node paired.');
  await ann.clicks('Chats');

  await ann.clicks('Start a room');
  await ann.fills('Room name (optional)', 'Choir');
  await ann.fills('Your name', 'Ann');
  await ann.evaluate(`document.getElementById('roomOnNode').click()`);
  await ann.clicks('Start a room');
  await ann.write('Welcome');
  const link = await ann.invites();

  await ben.opens(link);
  await ben.sees('This room is hosted on node.example.');
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Request to join');
  await ann.clicks('Let in');
  await ben.sees('Welcome');
  await ben.write('Hello');
  await ann.sees('Hello');

  const second = await start();
  await second.signsIn(ANN);
  await second.clicks('Choir');
  await second.fills('Your name', 'Ann');
  await second.clicks('Continue with your Nostr account');
  await second.sees('Hello');
  await second.clicks('Room info');
  await second.clicks('Remove Ben');
  await second.clicks('Remove from room');
  await ben.sees('You were removed from this room');

  await ann.clicks('More');
  await ann.clicks('End room for everyone…');
  await ann.clicks('End room');
  await second.sees('No rooms on this device yet');

  const [room = ''] = node.rooms.keys();
  expect(room).toHaveLength(64);
  expect(heard.filter((frame) => frame.includes(room))).toEqual([]);
  await Promise.all([ann, ben, second].map((each) => each.close()));
});
