import { expect, test } from 'vitest';
import { keepProfiles } from '../testing/kept-profiles.ts';

const { start } = await keepProfiles();

test('Ada lets guests into her room one by one, opens it for good, and replaces a link that went astray', async () => {
  let ada = await start('Ada');
  const [ben, cem] = await Promise.all([start('Ben'), start('Cem')]);
  await ada.clicks('Start a room');
  await ada.fills('Your name', 'Ada');
  await ada.clicksOn('#roomAsk');
  await ada.clicks('Start a room');
  await ada.sees('People with the link ask to join, and you let them in.');
  const link = await ada.invites();
  await ada.close();

  ada = await start('Ada');
  await ada.clicks('Untitled room');
  await ada.sees('1 here');
  await ben.opens(link);
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Request to join');
  await ada.clicks('Let in');
  await ben.write('Thank you');
  await ada.sees('Thank you');

  await ada.clicks('Invite');
  await ada.clicks('Keep this room open');
  await ada.sees('This room now stays open.');
  await ada.clicks('Replace the link');
  await ada.sees('A fresh link is ready.');
  await ada.clicks('Close');
  await ben.sees('Whoever made this link has replaced it');
  await cem.joins(await ada.invites(), 'Cem');
  await cem.sees('Thank you');

  await cem.clicks('Room info');
  await cem.clicks('Name');
  await cem.fills('Room name', 'Choir');
  await cem.clicks('Save');
  await ben.sees('Choir');
  await cem.clicks('Close');
  await cem.clicks('More');
  await cem.clicks('Leave room…');
  await cem.clicks('Leave');
  await cem.clicks('Choir');
  await cem.clicks('Join');
  await cem.sees('Thank you');
  expect(await ada.evaluate(`document.getElementById('roomTitle').innerText`)).toBe('Choir');
  await Promise.all([ada, ben, cem].map((person) => person.close()));
});

test('a guest who starts the program anew while they wait finds the room in the list, and asks again there', async () => {
  const ada = await start('Ada at work');
  let ben = await start('Ben at work');
  await ada.clicks('Start a room');
  await ada.fills('Room name (optional)', 'Reading circle');
  await ada.fills('Your name', 'Ada');
  await ada.clicksOn('#roomAsk');
  await ada.clicks('Start a room');
  await ben.opens(await ada.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Request to join');
  await ada.sees('Ben wants to join.');
  await ben.close();

  ben = await start('Ben at work');
  await ben.sees('Asked to join');
  await ben.clicks('Reading circle');
  await ben.sees('Waiting for a member who can admit guests.');
  await ada.clicks('Let in');
  await ben.write('Here I am');
  await ada.sees('Here I am');
  await expect.poll(ben.screen).not.toContain('Asked to join');
  await Promise.all([ada.close(), ben.close()]);
});
