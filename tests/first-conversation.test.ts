import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { KINDS } from '../lib/room/kinds.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Two people, each with a computer of their own, and a relay between them that can be switched off. */

type Relay = Awaited<ReturnType<typeof startPublicRelay>>;

let folder: string;
let relay: Relay;
let port: number;
const switchOn = async () => {
  relay = await startPublicRelay({ port, file: join(folder, 'relay') });
  port = Number(new URL(relay.url).port);
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-conversation-'));
  port = 0;
  await switchOn();
});

afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function start(name: string, link?: string) {
  const person = await startPerson({ relay: `wss://127.0.0.1:${port}/`, profile: join(folder, name), link });
  return {
    ...person,
    /** The texts of the conversation on screen, message by message. */
    conversation: () =>
      person.evaluate<string[]>(
        `[...document.querySelectorAll('#chatLog .msg')].map((row) => [row.querySelector('.sender, .for-ears').innerText, row.querySelector('.bubble').innerText].join(' '))`,
      ),
    keptUnsent: () =>
      person.evaluate<number>(`Object.keys(localStorage).filter((key) => key.startsWith('quendle.pending.')).length`),
  };
}

const chatEvents = () => [...relay.events.values()].filter(({ kind }) => kind === KINDS.CHAT);

test('two people meet in a room by its link, write to each other, and find everything again after a restart', async () => {
  let [ada, ann] = await Promise.all([start('ada'), start('ann')]);
  await ada.signsIn(nsecEncode(generateSecretKey()));
  await ada.startsRoom('Ada', 'Saturday workshop');
  const link = await ada.invites();

  await ann.joins(link, 'Ann');
  await ann.sees('Nothing has been said here yet');
  for (const person of [ada, ann]) await person.sees('2 here');

  await ada.write('Who brings the tea? ☕');
  await ann.sees('Who brings the tea?');
  const picture = () => ann.evaluate<string>(`document.querySelector('#chatLog img.loaded')?.currentSrc`);
  await expect.poll(picture).toMatch(/\/j\/emoji\/coffee\.webp$/);
  await ann.write('I do');
  await ada.sees('I do');
  const said = await ada.conversation();
  expect(said).toHaveLength(2);
  expect(said[0]).toMatch(/Ada.*Who brings the tea\?.*\d:\d\d/s);
  expect(said[1]).toMatch(/Ann.*I do.*\d:\d\d/s);
  await expect.poll(ann.conversation).toEqual(said);

  await ann.close();
  await ada.sees('1 here');
  await ada.close();
  [ada, ann] = await Promise.all([start('ada'), start('ann')]);
  for (const person of [ada, ann]) {
    await person.clicks('Saturday workshop');
    // the newest message comes first
    await expect.poll(person.conversation).toEqual(said);
    await expect.poll(person.keptUnsent).toBe(0);
  }
  await Promise.all([ada.close(), ann.close()]);
});

test('a message that was written without a relay arrives once, also after a restart, and two presses send one', async () => {
  let ada = await start('ada');
  await ada.clicks('Saturday workshop');
  await ada.sees('I do');
  const before = chatEvents().length;
  await relay.close();
  await ada.sees('Connecting to the room’s relays…');
  await ada.write('one');
  await ada.sees('Waiting for a connection');
  await ada.close();

  ada = await start('ada');
  await ada.clicks('Saturday workshop');
  await ada.sees('Waiting for a connection');
  await switchOn();
  await expect.poll(chatEvents).toHaveLength(before + 1);

  await ada.fills('Message', 'two');
  await ada.evaluate(`{ const send = document.querySelector('#chatForm [type=submit]'); send.click(); send.click(); }`);
  await expect.poll(ada.keptUnsent).toBe(0);
  const ann = await start('ann');
  await ann.clicks('Saturday workshop');
  await ann.sees('two');
  // the newest is drawn first
  const arrived = async () => (await ann.conversation()).flatMap((text) => /\b(one|two)\b/.exec(text)?.[0] ?? []);
  await expect.poll(arrived).toEqual(['one', 'two']);
  expect(chatEvents()).toHaveLength(before + 2);
  await Promise.all([ada.close(), ann.close()]);
});
