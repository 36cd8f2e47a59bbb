import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** A room is for a member's other devices too, and for no removed member. */

let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  relay = await startPublicRelay();
});
afterAll(() => relay.close());

async function start(name: string, profile?: string) {
  const person = await startPerson({ relay: relay.url, ...(profile && { profile }) });
  const field = (id: string) => person.evaluate<string>(`document.getElementById(${JSON.stringify(id)}).value`);
  return {
    ...person,
    field,
    /** Gives the link of the new room. */
    async startsRoom() {
      await person.startsRoom(name);
      return person.invites();
    },
    async joins(link: string) {
      await person.joins(link, name);
      await person.sees('here');
    },
  };
}

test('a person’s phone joins as the same person', async () => {
  const [ada, phone] = await Promise.all([start('Ada'), start('Phone')]);
  await ada.startsRoom();
  await ada.write('From my desk');
  await ada.clicks('Room info');
  await ada.clicks('Add my phone or another device');
  await phone.opens(await ada.field('pairUrl'));
  await phone.clicks('Yes, it is mine');
  await ada.sees('Add this device?');
  await ada.clicks('Add device');
  await phone.sees('From my desk');
  await ada.clicks('Back');
  await ada.sees('2 devices');
  await ada.clicks('Close');
  await phone.write('From my phone');
  await ada.sees('From my phone');
  for (const device of [ada, phone]) {
    await device.sees('1 here');
    // the relay may give a message to the others before it answers its author
    await expect.poll(() => device.evaluate(`document.querySelectorAll('#chatLog .mine').length`)).toBe(2);
  }
  await Promise.all([ada, phone].map((device) => device.close()));
});

test('a removed member reads nothing more, and later guests have to be let in', async () => {
  const [ada, eve, dan] = await Promise.all([start('Ada'), start('Eve'), start('Dan')]);
  const link = await ada.startsRoom();
  await eve.joins(link);
  await eve.write('Hello from Eve');
  await ada.sees('Hello from Eve');
  await eve.sees('2 here');
  await ada.clicks('Room info');
  await ada.clicks('Remove Eve');
  await ada.clicks('Remove from room');
  await ada.sees('Eve was removed from this room.');
  await ada.clicks('Close');
  await eve.sees('You were removed from this room by Ada.');
  await ada.write('Only for us');
  // the link still opens the room, but not for her
  await eve.opens(link);
  await eve.clicks('Join');
  await eve.sees('You were removed from this room.');
  expect(await eve.screen()).not.toContain('Only for us');

  await dan.joins(link);
  await dan.sees('Waiting for somebody in this room to let you in.');
  await ada.sees('Dan wants to join.');
  await ada.clicks('Let in');
  await dan.sees('Only for us');
  await Promise.all([ada, eve, dan].map((person) => person.close()));
});

/** A person with an account finds the room on a new computer, reads it, and writes there. */
async function goesOnFromLaptop(name: string, key: string) {
  const laptop = await start(name);
  await laptop.signsIn(key);
  await laptop.clicks('Untitled room');
  await laptop.goesOn(name);
  await laptop.sees('Hello from Ben');
  await laptop.write('From my laptop');
  return laptop;
}

test('after a removal a member’s new computer says what it waits for, and goes on once a member is there', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const [ada, ben, cem, eve] = await Promise.all([start('Ada'), start('Ben'), start('Cem', profile), start('Eve')]);
  const link = await ada.startsRoom();
  for (const person of [cem, eve]) await person.joins(link);
  await ben.signsIn('7'.repeat(64));
  await ben.opens(link);
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Continue with your Nostr account');
  await ben.write('Hello from Ben');
  await ada.sees('Hello from Ben');
  await ada.sees('4 here');
  await ada.clicks('Room info');
  await ada.clicks('Remove Eve');
  await ada.clicks('Remove from room');
  await cem.sees('Eve was removed by Ada.');
  await Promise.all([ada, ben, cem, eve].map((person) => person.close()));

  const laptop = await goesOnFromLaptop('Ben', '7'.repeat(64));
  await laptop.sees('Waiting for the room’s new key. A member who has it must be here.');

  const cemAgain = await start('Cem', profile);
  await cemAgain.clicks('Untitled room');
  await cemAgain.sees('From my laptop');
  await expect.poll(laptop.screen).not.toContain('Waiting for the room’s new key');
  await Promise.all([laptop, cemAgain].map((person) => person.close()));
});

test('after a removal the keeper goes on from a new computer, though no other member is there', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const [ada, ben, eve] = await Promise.all([start('Ada'), start('Ben', profile), start('Eve')]);
  await ada.signsIn('8'.repeat(64));
  const link = await ada.startsRoom();
  for (const person of [ben, eve]) await person.joins(link);
  await ada.sees('3 here');
  await ada.clicks('Room info');
  await ada.clicks('Remove Eve');
  await ada.clicks('Remove from room');
  await ben.sees('Eve was removed by Ada.');
  await ben.write('Hello from Ben');
  await ada.sees('Hello from Ben');
  await Promise.all([ada, ben, eve].map((person) => person.close()));

  const laptop = await goesOnFromLaptop('Ada', '8'.repeat(64));
  await laptop.sees('From my laptop');
  const benAgain = await start('Ben', profile);
  await benAgain.clicks('Untitled room');
  await benAgain.sees('From my laptop');
  await Promise.all([laptop, benAgain].map((person) => person.close()));
});

test('after a room has left its shared key behind, its owner lets each device in, and old links open nothing', async () => {
  const [ada, ann, eve] = await Promise.all([start('Ada'), start('Ann'), start('Eve')]);
  const oldLink = await ada.startsRoom();
  await eve.joins(oldLink);
  await ada.write('Before');
  await eve.sees('Before');

  await ada.clicks('Room info');
  await ada.clicks('Recover from a shared room key');
  await ada.clicks('Replace shared key');
  await ada.sees('The host needs to have the room open and approve each new device.');
  const link = await ada.field('shareUrl');
  await ada.clicks('Close');
  await ada.write('Under the new key');

  await ann.opens(link);
  await ann.fills('Your name', 'Ann');
  await ann.clicks('Request to join');
  await ada.sees('Ann wants to join.');
  await ada.clicks('Let in');
  await ann.sees('Under the new key');
  await ann.sees('Before');
  await ann.write('Here I am');
  await ada.sees('Here I am');
  expect(await eve.screen()).not.toContain('Under the new key');
  await ada.clicks('Room info');
  await ada.sees('Send them the new invitation.');
  expect(await ada.evaluate(`document.getElementById('leftBehindTitle').nextSibling.innerText`)).toBe('Eve');
  await ada.clicks('Close');

  // known from now on, also when the owner is away
  await ada.close();
  await ann.clicks('Close this room');
  await ann.clicks('Untitled room');
  await ann.sees('Here I am');
  await ann.clicks('Close this room');
  await ann.opens(oldLink);
  await ann.sees('This room’s shared key has been replaced.');
  await Promise.all([ann, eve].map((person) => person.close()));
});
