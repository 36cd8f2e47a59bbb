import { expect, test } from 'vitest';
import { KINDS } from '../lib/room/kinds.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';

/** One person with two computers, who signs in with the same key on both. */

const KEY = '1'.repeat(64);
const KEEPER = '2'.repeat(64);
const ASKER = '3'.repeat(64);
const FIRST = '4'.repeat(64);
const NEXT = '5'.repeat(64);

const profiles = await keepProfiles();
const { relay } = profiles;

async function start(name: string) {
  const person = await profiles.start(name);
  return {
    ...person,
    async asksDetails() {
      await person.clicks('Room info');
      await person.sees('Add my phone or another device');
      return person.screen();
    },
    rooms: () => person.evaluate<string>(`document.getElementById('rooms').innerText`),
  };
}

test('a person who signs in on a second device finds their rooms there, and leaves none behind when they sign out', async () => {
  const [desk, laptop] = await Promise.all([start('desk'), start('laptop')]);
  await desk.signsIn(KEY);
  await desk.startsRoom('Ada', 'Saturday workshop');
  await desk.write('Who brings the tea?');
  await desk.sees('Who brings the tea?');

  await laptop.signsIn(KEY);
  await expect.poll(laptop.rooms).toContain('You: Who brings the tea?');
  await laptop.clicks('Saturday workshop');
  await laptop.sees('Your room is ready.');
  await laptop.clicks('Continue as Ada');
  await laptop.sees('Who brings the tea?');
  await laptop.clicks('Close this room');

  // a room that was never opened here goes with the account
  await desk.clicks('New room or invite link');
  await desk.clicks('New room');
  await desk.fills('Room name (optional)', 'Choir');
  await desk.clicks('Start a room');
  await laptop.sees('Choir');
  await laptop.clicksOn('.account-button');
  await laptop.clicks('Sign out');
  await expect.poll(laptop.rooms).not.toContain('Choir');
  await Promise.all([desk.close(), laptop.close()]);
});

test('a room can be kept from any computer of its maker, also when the first one is gone', async () => {
  const [desk, laptop, mallory] = await Promise.all([start('old desk'), start('new laptop'), start('mallory')]);
  await desk.signsIn(KEEPER);
  await desk.startsRoom('Ada', 'Allotment');
  const link = await desk.invites();
  await mallory.joins(link, 'Mallory');
  await mallory.write('Hello from Mallory');
  await desk.sees('Hello from Mallory');
  await desk.clicks('New room or invite link');
  await desk.clicks('New room');
  await desk.fills('Room name (optional)', 'Bees');
  await desk.clicks('Start a room');
  await desk.sees('1 here');

  // another person at her second computer, who has the link
  await laptop.signsIn(KEEPER);
  await laptop.sees('Bees');
  await desk.close();
  await laptop.clicksOn('.account-button');
  await laptop.clicks('Sign out');
  await laptop.joins(link, 'Gus');
  await laptop.sees('Hello from Mallory');
  const seenByGuest = await laptop.asksDetails();
  expect(seenByGuest).toContain('Mallory');
  for (const right of ['Remove', 'Recover from a shared room key']) expect(seenByGuest).not.toContain(right);
  await laptop.clicks('Close');
  await laptop.clicks('Close this room');

  relay.lose(KINDS.GROUP_INVITATION);
  await laptop.signsIn(KEEPER);
  await laptop.clicks('Allotment');
  // she is not called like the guest
  await laptop.goesOn('Ada');
  await laptop.sees('Hello from Mallory');
  await laptop.asksDetails();
  await laptop.clicks('Remove Mallory');
  await laptop.clicks('Remove from room');
  await laptop.sees('Mallory was removed from this room.');
  await laptop.clicks('Close');
  await mallory.sees('You were removed from this room');
  const dan = await start('dan');
  await dan.joins(link, 'Dan');
  await laptop.clicks('Let in');
  await laptop.write('Only for us');
  await dan.sees('Only for us');

  await laptop.clicks('Bees');
  await laptop.clicks('Continue as Ada');
  await laptop.asksDetails();
  await laptop.clicks('Recover from a shared room key');
  await laptop.clicks('Replace shared key');
  await laptop.sees('The host needs to have the room open and approve each new device.');
  await Promise.all([laptop, mallory, dan].map((person) => person.close()));
});

test('the maker of a room that asks reads what hangs on the computer on which she made it, there and at its door elsewhere', async () => {
  const [desk, laptop] = await Promise.all([start('desk at work'), start('laptop at work')]);
  await desk.signsIn(ASKER);
  await desk.clicks('Start a room');
  await desk.fills('Room name (optional)', 'Reading circle');
  await desk.fills('Your name', 'Ada');
  await desk.clicksOn('#roomAsk');
  await desk.clicks('Start a room');
  await desk.sees('1 here');
  expect(await desk.asksDetails()).toContain('You look after this room from this device.');
  await desk.clicks('Close');

  await laptop.signsIn(ASKER);
  await laptop.clicks('Reading circle');
  await laptop.sees('Open it there to let this one in, or ask a member who is in the room.');
  await laptop.fills('Your name', 'Ada');
  await laptop.clicks('Request to join');
  await desk.clicks('Let in');
  await laptop.write('Here I am');
  await desk.sees('Here I am');
  await Promise.all([desk.close(), laptop.close()]);
});

test('a person who signs in at a computer gets no name, search or unsent words of the one who signed out there', async () => {
  const desk = await start('shared desk');
  const unsent = () => desk.evaluate<string>(`document.getElementById('chatInput').value`);
  const search = () => desk.evaluate<string>(`document.getElementById('homeRoomQuery').value`);
  const signsOut = async () => {
    await desk.clicksOn('.account-button');
    await desk.clicks('Sign out');
    await desk.clicks('Close and sign out');
    await desk.sees('Signed out.');
  };
  await desk.signsIn(FIRST);
  await desk.startsRoom('Ben', 'Chess club');
  await desk.write('Your move');
  await desk.sees('Your move');
  await desk.fills('Message', 'I never liked Eve');
  await desk.fills('Find a chat or room', 'chess');
  await signsOut();
  await expect.poll(search).toBe('');

  await desk.signsIn(NEXT);
  await desk.clicks('Chess club');
  await desk.fills('Your name', 'Eve');
  await desk.clicks('Continue with your Nostr account');
  await desk.sees('1 here');
  expect(await unsent()).toBe('');
  await signsOut();

  await desk.signsIn(FIRST);
  await desk.clicks('Chess club');
  await desk.clicks('Continue as Ben');
  await expect.poll(unsent).toBe('I never liked Eve');
  // the program would ask about unsent words
  await desk.fills('Message', '');
  await desk.close();
});
