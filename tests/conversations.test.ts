import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startRoomKeeper } from '../testing/room-keeper.ts';

const DRAFT = `document.getElementById('chatInput').value`;
const TABS = `[...document.querySelectorAll('#conversationNav button')].map(({ innerText }) => innerText.replaceAll(/\\s+/g, ' '))`;

test('members write in the conversations that a room’s keeper lists, and keep their draft when one closes', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-conversations-'));
  const relay = await startPublicRelay();
  const keeper = await startRoomKeeper(relay.url);
  const [first, ann] = await Promise.all([
    startPerson({ relay: relay.url, profile }),
    startPerson({ relay: relay.url }),
  ]);
  let ada = first;
  const tabs = () => ada.evaluate<string[]>(TABS);
  await ada.joins(keeper.link, 'Ada');
  await ann.joins(keeper.link, 'Ann');
  await ada.sees('3 here');
  expect(await tabs()).toEqual([]);

  await keeper.lists('design', 'music');
  await ann.clicks('design');
  await ann.write('What about green?');
  await ann.write('Or blue?');
  await ada.sees('Next unread: design (2)');
  expect(await tabs()).toEqual(['Chat', 'design 2', 'music']);
  await ada.clicks('Next unread: design (2)');
  await ada.sees('Or blue?');
  await expect.poll(tabs).toEqual(['Chat', 'design', 'music']);
  await ada.write('Green');
  await ann.sees('Green');
  await ada.sees('Delivered to');
  await ada.fills('Message', 'Since blue');
  await ada.clicks('Chat');
  await expect.poll(() => ada.evaluate(DRAFT)).toBe('');
  expect(await tabs()).toEqual(['Chat', 'design Draft', 'music']);
  await ada.clicks('design');
  await expect.poll(() => ada.evaluate(DRAFT)).toBe('Since blue');

  // the window comes back to where it was
  await ada.evaluate('void setTimeout(() => location.reload(), (isBefore = true))');
  await expect.poll(() => ada.evaluate('typeof isBefore').catch(String)).toBe('undefined');
  await ada.sees('Or blue?');
  await expect.poll(() => ada.evaluate(DRAFT)).toBe('Since blue');

  await keeper.lists('music');
  await ada.sees('This conversation is closed. Your draft stays here for you to copy.');
  expect(await tabs()).toEqual(['Chat', 'music', 'design Closed · Draft']);
  // without a draft there is nothing to stay for
  await expect.poll(() => ann.evaluate(TABS)).toEqual(['Chat', 'music']);
  await ada.close();
  ada = await startPerson({ relay: relay.url, profile });
  await ada.clicks('Choir');
  await ada.sees('Closed · Draft');
  await ada.clicks('design');
  await expect.poll(() => ada.evaluate(DRAFT)).toBe('Since blue');
  await ada.clicks('Room info');
  await ada.clicks('Conversations');
  await ada.clicks('Discard draft');
  await ada.sees('Discard this draft?');
  await ada.clicks('Discard draft');
  await expect.poll(tabs).toEqual(['Chat', 'music']);
  await ada.clicks('Close');
  await ada.write('!minutes');
  await ada.sees('Nothing in this room writes minutes at the moment');
  await Promise.all([ada.close(), ann.close(), keeper.close()]);
  await relay.close();
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
});
