import { expect, inject, test } from 'vitest';
import { startPerson } from '../testing/person.ts';

test('whoever looks elsewhere hears of new messages as they chose, and never of a muted room', async () => {
  const start = () => startPerson({ relay: inject('relay') });
  const [ada, ben] = await Promise.all([start(), start()]);
  const ticks = (field: string) => ada.evaluate(`document.querySelector(${JSON.stringify(field)}).click()`);
  const title = () => ada.evaluate('document.title');
  await ada.startsRoom('Ada', 'Choir');
  await ben.joins(await ada.invites(), 'Ben');
  await ada.sees('2 here');

  for (const name of ['Settings', 'Notifications']) await ada.clicks(name);
  for (const field of ['#noticesOn', '#noticesShowText']) await ticks(field);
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
  await expect.poll(() => ada.evaluate(`document.querySelector('#rooms .badge')?.innerText`)).toMatch(/unread/);
  expect([await title(), ada.notices.length]).toEqual(['Quendle', 1]);
  await expect.poll(() => ada.choose('Unmute')).toBe(true);
  await expect.poll(title).toMatch(/^\(\d\) Quendle$/);
  await Promise.all([ada.close(), ben.close()]);
});
