import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { atBoards } from '../testing/boards-frame.ts';
import { startFiles } from '../testing/files.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

type AtBoard = ReturnType<typeof atBoards>;

const ADD = 'Add a card to To do';

/** Counts the page's large records: the board's changes lie there. */
const KEPT = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('quendle-large-records-v1');
  opening.onerror = reject;
  opening.onsuccess = () => {
    const count = opening.result.transaction('records').objectStore('records').count();
    count.onsuccess = () => { opening.result.close(); resolve(count.result); };
  };
})`;

test('members write on a room’s board, which is there again when they come back, and goes with the room', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-room-board-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const relay = await startPublicRelay();
  onTestFinished(relay.close);
  const [ann, first] = await Promise.all([
    startPerson({ relay: relay.url }),
    startPerson({ relay: relay.url, profile }),
  ]);
  let ben = first;
  const boardOf = (person: typeof ben) => atBoards(person, '#roomBoard');
  await ann.startsRoom('Ann', 'Saturday workshop');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  for (const person of [ann, ben]) {
    await person.clicks('Board');
    await boardOf(person).sees('Shared with everyone in this room.');
  }
  await boardOf(ann).adds(ADD, 'Tea');
  await boardOf(ben).sees('Tea');
  await boardOf(ben).adds(ADD, 'Cake');
  await boardOf(ann).sees('Cake');
  await ann.write('The list is complete');
  await ben.sees('The list is complete');
  await ben.clicks('Hide chat');
  await expect.poll(() => ben.evaluate(`document.getElementById('chatLog').checkVisibility()`)).toBe(false);
  await boardOf(ben).fills(ADD, 'Half a card');
  await ben.close();

  await boardOf(ann).adds(ADD, 'Cups');
  ben = await startPerson({ relay: relay.url, profile });
  await ben.clicks('Saturday workshop');
  await ben.clicks('Board');
  await boardOf(ben).sees('Cups');
  expect((await boardOf(ben).cards()).toSorted()).toEqual(['Cake', 'Cups', 'Tea']);
  const line = `document.querySelector('.quick-add-form input')?.value`;
  await expect.poll(() => boardOf(ben).evaluate(line)).toBe('Half a card');
  await ben.clicks('Show chat');
  await expect.poll(() => ben.evaluate(KEPT)).toBeGreaterThan(0);
  await ben.clicks('Menu for Saturday workshop');
  await ben.clicks('Forget room…');
  await ben.clicks('Forget room');
  await expect.poll(() => ben.evaluate(KEPT)).toBe(0);
  await Promise.all([ann.close(), ben.close()]);
});

test('a file on a card lies where the room’s files lie, and opens for the others', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-card-file-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const [relay, files] = await Promise.all([startPublicRelay(), startFiles()]);
  onTestFinished(() => Promise.all([relay.close(), files.close()]).then(() => {}));
  const start = () => startPerson({ relay: relay.url, files: files.url });
  const [ann, ben] = await Promise.all([start(), start()]);
  const plan = join(folder, 'plan.txt');
  await writeFile(plan, 'Two rows of beans');
  await ann.startsRoom('Ann');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  const [annsBoard, bensBoard] = [ann, ben].map((person) => atBoards(person, '#roomBoard')) as [AtBoard, AtBoard];
  await ann.clicks('Board');
  await annsBoard.adds(ADD, 'Garden');
  await annsBoard.clicks('Garden');
  await expect.poll(() => annsBoard.evaluate(`Boolean(document.querySelector('.card-body'))`)).toBe(true);
  await annsBoard.drops(plan);
  await ann.clicks('Store files there');
  await ben.clicks('Board');
  await bensBoard.clicks('Garden');
  await bensBoard.sees('plan.txt');
  await bensBoard.clicks('Download');
  await ben.clicks('Open plan.txt');
  await ben.sees('Two rows of beans');
  await Promise.all([ann.close(), ben.close()]);
});
