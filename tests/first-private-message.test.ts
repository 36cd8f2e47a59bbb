import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { expect, inject, test } from 'vitest';
import { leaveAndClose } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';

const start = () => startPerson({ relay: inject('relay') });
const newKey = () => nsecEncode(generateSecretKey());

test('a member hears of a private chat under People, and a call says that they have not opened it yet', async () => {
  const [ann, jonas] = await Promise.all([start(), start()]);
  await Promise.all([ann, jonas].map((each) => each.signsIn(newKey())));
  await ann.startsRoom('Ann', 'Summer at the lake');
  await jonas.opens(await ann.invites());
  await jonas.fills('Your name', 'Jonas');
  await jonas.clicks('Continue with your Nostr account');
  await ann.sees('Jonas came in.');
  await jonas.clicks('Room info');
  await jonas.clicks('View details for Ann');
  await jonas.clicks('Message privately');
  await jonas.sees('Ann was invited.');
  await jonas.clicks('Start call');
  await jonas.sees('Ann has not opened this chat yet.');

  const people = () => ann.evaluate<string>(`document.getElementById('railPeople').innerText`);
  await expect.poll(people).toContain('1');
  await ann.clicks('People');
  await ann.sees('Jonas invited you to a private chat');
  await ann.sees('Jonas in Summer at the lake');
  await ann.clicks('Accept');
  await expect.poll(people).toBe('People');
  await jonas.sees('Calling Ann…');
  await Promise.all([ann, jonas].map(leaveAndClose));
});

test('a member who has signed in since is reached as the guest who they were, and stays that guest to the other one', async () => {
  const [ann, jonas] = await Promise.all([start(), start()]);
  await ann.signsIn(newKey());
  await ann.startsRoom('Ann', 'Choir');
  await jonas.joins(await ann.invites(), 'Jonas');
  await jonas.write('I sing the low part');
  await ann.sees('I sing the low part');
  await jonas.clicks('Close this room');
  await jonas.signsIn(newKey());
  await jonas.clicks('Settings');
  await jonas.clicks('Jonas');
  await jonas.fills('Your name in rooms', 'Jonas Winter');
  await jonas.presses('Enter');
  await jonas.sees('Name updated.');
  await jonas.clicks('Chats');
  await jonas.clicks('Choir');
  await jonas.clicks('Continue as Jonas Winter');
  await ann.sees('Jonas Winter came in.');

  await ann.clicks('View details for Jonas');
  await ann.clicks('Message privately');
  await ann.write('Only for you');
  await jonas.sees('Ann started a private conversation with you. It is in your rooms.');
  await jonas.clicks('Ann');
  await jonas.sees('Only for you');
  await jonas.write('Thank you');
  await ann.sees('Thank you');
  expect(await ann.screen()).not.toContain('Winter');
  await Promise.all([ann.close(), jonas.close()]);
});
