import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('a member who switches public relays off leaves the room, also after a restart, and finds it again once they are on', async () => {
  const [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-network-')), startPublicRelay()]);
  onTestFinished(async () => {
    await relay.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  async function start() {
    const person = await startPerson({ relay: relay.url, profile: join(folder, 'profile') });
    return {
      ...person,
      choosesNetwork: async (now: string, next: string) => {
        for (const name of ['Settings', 'Privacy', `Account network: ${now}`, next]) await person.clicks(name);
      },
      async goesBack() {
        for (const name of ['Close', 'Chats']) await person.clicks(name);
      },
    };
  }

  let ada = await start();
  await ada.signsIn(`${'0'.repeat(63)}1`);
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ada.write('Who brings the tea?');
  await ada.sees('Who brings the tea?');
  await ada.choosesNetwork('Nostr', 'Private invitations only');
  await ada.sees('Private invitations: public account sync is paused.');
  await ada.goesBack();
  await expect.poll(ada.screen).not.toContain('Who brings the tea?');
  await expect.poll(() => relay.connections).toBe(0);
  await ada.close();

  ada = await start();
  await ada.clicks('Saturday workshop');
  await ada.sees('choose Enable Nostr');
  expect(relay.connections).toBe(0);
  await ada.choosesNetwork('private invitations', 'Enable Nostr');
  await ada.goesBack();
  await ada.clicks('Continue as Ada');
  await ada.sees('Who brings the tea?');
  await ada.close();
});
