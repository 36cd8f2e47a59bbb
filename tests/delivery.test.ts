import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, inject, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Confirmations that the relay holds back; null while it holds back none. */
let unsaid: (() => void)[] | null = null;
let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-delivery-'));
  relay = await startPublicRelay({
    answer: ([type], send) => void (type === 'OK' && unsaid ? unsaid.push(send) : send()),
  });
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function start(name: string) {
  const person = await startPerson({ relay: relay.url, files: inject('files'), profile: join(folder, name) });
  return {
    ...person,
    /** The delivery mark of this person's newest message. */
    mark: () =>
      person.evaluate<string>(`[...document.querySelectorAll('.delivery')].at(-1)?.getAttribute('aria-label')`),
    draft: () => person.evaluate<string>(`document.getElementById('chatInput').value`),
  };
}

test('a message shows how far it has come, is found again, and a draft is there after a restart', async () => {
  let [ada, ann] = await Promise.all([start('ada'), start('ann')]);
  await ada.startsRoom('Ada', 'Saturday workshop');
  const link = await ada.invites();

  unsaid = [];
  await ada.write('Who brings the tea?');
  await expect.poll(ada.mark).toBe('Sending');
  for (const send of unsaid) send();
  unsaid = null;
  await expect.poll(ada.mark).toBe('Sent');
  await ann.joins(link, 'Ann');
  await ann.sees('Who brings the tea?');
  await expect.poll(ada.mark).toBe('Delivered to Ann');

  for (let line = 0; line < 20; line++) await ann.write(`${line} other things`);
  await ada.sees('19 other things');
  await ada.fills('Message', 'I have some biscuits, and');
  await ada.presses('f', 2);
  await ada.fills('Search in Saturday workshop', 'TEA brings');
  await ada.sees('1 message.');
  await ada.evaluate(`document.querySelector('.search-hits button').focus()`);
  await ada.presses('Enter');
  await expect.poll(() => ada.evaluate(`document.activeElement.innerText`)).toContain('Who brings the tea?');

  // no message can be lost, so closing the room asks no question
  await ada.close();
  ada = await start('ada');
  await ada.clicks('Saturday workshop');
  await ada.sees('19 other things');
  expect(await ada.draft()).toBe('I have some biscuits, and');
  await expect.poll(ada.mark).toBe('Delivered to Ann');
  await Promise.all([ada.close(), ann.close()]);
});
