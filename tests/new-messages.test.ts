import { expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** The lines of the conversation in a word each, with what the messages say. */
const LINES = `[...document.getElementById('chatLog').children].map((line) => line.querySelector('.words')?.innerText ?? line.className)`;

test('a member who comes back sees where the new messages begin, until they leave again', async () => {
  const relay = await startPublicRelay();
  const [ada, ann] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  const title = () => ada.evaluate('document.title');
  const lines = () => ada.evaluate<string[]>(LINES);
  await ada.startsRoom('Ada', 'Choir');
  await ann.joins(await ada.invites(), 'Ann');
  await ada.sees('2 here');
  await ada.clicks('Close this room');
  const news = ['Hello', 'Are you coming?', 'Bring the notes'];
  for (const text of news) await ann.write(text);
  await expect.poll(title).toBe('(3) Quendle');

  await ada.clicks('Choir');
  await expect.poll(lines).toEqual(['log-line', 'log-line unread', ...news]);
  await expect.poll(title).toBe('Quendle');
  await ada.evaluate(
    `window.titles = []; new MutationObserver(() => titles.push(document.title)).observe(document.querySelector('title'), { childList: true })`,
  );
  await ann.write('And cake');
  await expect.poll(lines).toEqual(['log-line', 'log-line unread', ...news, 'And cake']);

  await ada.evaluate(`new Promise((resolve) => setTimeout(resolve, 1000))`);
  expect(await ada.evaluate('titles'), 'what one sees coming is never called new').toEqual([]);
  await ada.clicks('Close this room');
  await ada.clicks('Choir');
  await expect.poll(lines).toEqual(['log-line', ...news, 'And cake']);
  await Promise.all([ada.close(), ann.close()]);
  await relay.close();
});
