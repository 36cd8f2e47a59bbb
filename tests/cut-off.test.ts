import { expect, onTestFinished, test } from 'vitest';
import { startFiles } from '../testing/files.ts';
import { findsHere } from '../testing/names-here.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('a member whose servers only their own computer finds reads so in a friend’s room, and sends no file there', async () => {
  const uploads: string[] = [];
  const [friends, own, files] = await Promise.all([
    startPublicRelay(),
    startPublicRelay(),
    startFiles({ refuse: (method) => void uploads.push(method) }),
  ]);
  const extraFlags = findsHere(new Map([['nos.lol', new URL(friends.url).host]]));
  const [ann, hal] = await Promise.all([
    startPerson({ relay: 'wss://nos.lol/', extraFlags }),
    startPerson({ relay: own.url, files: files.url, extraFlags }),
  ]);
  onTestFinished(async () => {
    await Promise.all([ann.close(), hal.close()]);
    await Promise.all([friends, own, files].map((server) => server.close()));
  });
  await ann.startsRoom('Ann', 'Choir');
  await hal.opens(await ann.invites());
  await hal.sees('You have been invited to this room. Your files and calls reach nobody here until you start Quendle');
  await hal.fills('Your name', 'Hal');
  await hal.clicks('Join');
  await hal.write('Hello');
  await ann.sees('Hello');

  // this time there is no door
  await hal.clicks('Close this room');
  await hal.clicks('Choir');
  await hal.sees('Your files and calls reach nobody here until you start Quendle');
  await hal.evaluate(`{
    const chosen = new DataTransfer();
    chosen.items.add(new File(['words'], 'plan.txt', { type: 'text/plain' }));
    const input = document.querySelector('#chatForm input[type=file]');
    input.files = chosen.files;
    input.dispatchEvent(new Event('change', { bubbles: true }));
  }`);
  await hal.sees('Nobody else here could open your files');
  await hal.write('The plan');
  await hal.clicks('Remove plan.txt');
  await hal.clicks('Send');
  await ann.sees('The plan');
  expect(uploads).toEqual([]);
});
