/*
 * Two scenarios, played by people in real browsers, of how someone hears about a room that they
 * are not looking at. The first covers messages and a call in a shared room with its mute setting,
 * the second a call in a private chat. In both, one person acts while the other's page title,
 * recorded notices and screen are polled until they agree. Later steps count what earlier ones
 * left behind, so the order of the steps matters.
 */
import { expect, inject, test } from 'vitest';
import { leaveAndClose } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';
import { beginPrivateChat } from '../testing/private-chat.ts';

test('a member who looks elsewhere is notified of new messages as they chose, and never of a muted room', async () => {
  const start = () => startPerson({ relay: inject('relay') });
  const [ada, ben] = await Promise.all([start(), start()]);
  const title = () => ada.evaluate('document.title');
  await ada.startsRoom('Ada', 'Choir');
  await ben.joins(await ada.invites(), 'Ben');
  await ada.sees('2 here');

  // Opening the settings takes the room out of view, and that is what makes Ben's next message
  // unread.
  for (const name of ['Settings', 'Notifications']) await ada.clicks(name);
  await ada.clicksOn('#noticesShowText');
  await ben.write('Are you coming?');
  await expect.poll(() => ada.notices).toEqual([{ title: 'Choir', body: 'Ben: Are you coming?', silent: true }]);
  await expect.poll(title).toBe('(1) Quendle');
  await ada.clicks('Chats');
  await expect.poll(title).toBe('Quendle');
  await ben.write('Here I am');
  await ada.sees('Here I am');
  await expect.poll(title).toBe('Quendle');

  await expect.poll(() => ada.choose('Mute for 1 hour')).toBe(true);
  await ada.clicks('Settings');
  await ben.write('You need not answer');
  // The badge proves that the message has arrived. Without this wait, the unchanged title and the
  // single notice checked next would prove nothing.
  await expect.poll(() => ada.evaluate(`document.querySelector('#rooms .badge')?.innerText`)).toMatch(/unread/);
  expect([await title(), ada.notices.length]).toEqual(['Quendle', 1]);
  await expect.poll(() => ada.choose('Unmute')).toBe(true);
  await expect.poll(title).toMatch(/^\(\d\) Quendle$/);
  await ben.clicks('Start call');
  await expect.poll(() => ada.notices.at(-1)).toEqual({ title: 'Choir', body: 'Ben is calling', silent: false });
  await ben.clicks('Leave call');
  await Promise.all([ada, ben].map(leaveAndClose));
});

test('a person who is called in a private chat hears and sees it in another room, and answers on the card there', async () => {
  const start = () => startPerson({ relay: inject('relay') });
  const [ann, ben] = await Promise.all([start(), start()]);
  await beginPrivateChat(ann, ben);

  // what is unread stands first, so their order changes
  const inChoir = `document.getElementById('roomTitle')?.textContent === 'Choir'`;
  // A click returns undefined, so the comma passes on true instead. As long as the row is missing
  // the result is false, and the poll tries again.
  const opensChoir = `[...document.querySelectorAll('#rooms .row-title')]
    .some((title) => title.textContent === 'Choir' && (title.click(), true))`;
  await expect.poll(() => ben.evaluate(opensChoir)).toBe(true);
  await expect.poll(() => ben.evaluate(inChoir)).toBe(true);
  // Counts the tones that the page starts and still plays them through the original method. It has
  // to be in place before Ann calls, or the first ones would be missed.
  await ben.evaluate(`(() => {
    const { start } = OscillatorNode.prototype;
    window.notes = 0;
    OscillatorNode.prototype.start = function (...when) {
      window.notes++;
      return start.apply(this, when);
    };
  })()`);
  const notes = () => ben.evaluate<number>('window.notes');

  await ann.clicks('Start call');
  const calls = () => ben.notices.filter(({ body }) => body === 'Ann is calling');
  await expect.poll(calls).toEqual([expect.objectContaining({ silent: false })]);
  await expect.poll(notes).toBeGreaterThan(2);
  await ben.sees('Ann is calling');
  await ben.clicks('Join call');
  await ann.sees('On the call with Ben.');
  // Counted again after the answer, because a ring that lasts must not add further notices.
  expect(calls()).toHaveLength(1);
  for (const each of [ann, ben]) await each.clicks('Leave call');
  await Promise.all([ann, ben].map(leaveAndClose));
});
