/*
 * Checks what stays behind when a member leaves a room: first on their own screen, then on the
 * relay and the file server. Both tests share one relay, one file server and a folder with a
 * letter to send, made once before them and removed after them. People are started for each test
 * and closed at its end. Because the relay keeps the events of earlier tests, the second test has
 * to sort out which ones are its own.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startFiles } from '../testing/files.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

const LETTER = 'letter.txt';

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
let files: Awaited<ReturnType<typeof startFiles>>;

beforeAll(async () => {
  [folder, relay, files] = await Promise.all([
    mkdtemp(join(tmpdir(), 'quendle-tidying-up-')),
    startPublicRelay(),
    startFiles(),
  ]);
  await writeFile(join(folder, LETTER), 'Dear all');
});

// The servers close first, then the folder goes.
afterAll(async () => {
  await Promise.all([relay.close(), files.close()]);
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Adds two actions to a person: sending the letter, and ticking the box in a dialog. It reads the
 * addresses of the shared servers, so it can only be called once beforeAll is through.
 */
async function start() {
  const person = await startPerson({ relay: relay.url, files: files.url });
  const { send } = person.shell.page();
  return {
    ...person,
    // Sets the file through the debugging protocol, as the system's file dialog is not part of the
    // page. The first call yields a handle to the input, the second puts the path into it. The
    // message that is written then sends the file along.
    async sendsFile() {
      const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
      await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [join(folder, LETTER)] });
      await person.sees('Files you send are stored on 127.0.0.1');
      await person.write('For you');
    },
    /** The only box in the dialog. */
    ticks: () => person.clicksOn('dialog [type=checkbox]'),
  };
}

test('a member who leaves a room hears no more of it until they come back', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await ben.startsRoom('Ben', 'Garden');
  await ann.joins(await ben.invites(), 'Ann');
  await ben.sees('2 here');
  for (const person of [ann, ben]) await person.clicks('Close this room');
  await ann.clicks('New room');
  await ann.fills('Room name (optional)', 'Choir');
  await ann.clicks('Start a room');
  await ben.opens(await ann.invites());
  await ben.clicks('Join');
  await ann.sees('2 here');
  await ben.clicks('More');
  await ben.clicks('Leave room…');
  await ben.clicks('Leave');
  await ben.sees('Choose a room');
  // The order gives the check below its weight: Ann writes to Choir first and to Garden second.
  // Once Ben's list shows the beans, the earlier message has had its time to arrive as well.
  await ann.write('Anybody here?');
  await ann.clicks('Garden');
  await ann.write('The beans are coming up');
  const rooms = () => ben.evaluate<string>(`document.getElementById('rooms').innerText`);
  await expect.poll(rooms).toContain('The beans are coming up');
  expect(await rooms()).not.toContain('Anybody here?');
  await ben.clicks('Choir');
  await ben.clicks('Join');
  await ben.sees('Anybody here?');
  await Promise.all([ann.close(), ben.close()]);
});

test('a member who leaves a room and tidies up deletes their own messages and files there, and nothing else', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await ben.signsIn('2'.repeat(64));
  await ann.startsRoom('Ann', 'Choir');
  // Ids of what the relay holds before anybody speaks here, so that `messages` counts only what
  // comes later.
  const earlier = new Set(relay.events.keys());
  const messages = () => [...relay.events.values()].filter(({ id, kind }) => kind === 1460 && !earlier.has(id));
  await ann.write('Who has the notes?');
  await expect.poll(messages).toHaveLength(1);
  // Ann's is the only message so far, so its key must be hers. Whatever comes under another key
  // counts as Ben's.
  const anns = messages()[0]?.pubkey;
  const bens = () => messages().filter(({ pubkey }) => pubkey !== anns);
  await ben.opens(await ann.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Continue with your Nostr account');
  await ben.sees('Who has the notes?');
  await ben.sendsFile();
  await ann.sees('For you');
  expect([bens().length > 0, files.blobs.size]).toEqual([true, 1]);

  await ben.clicks('More');
  await ben.clicks('Leave room…');
  await ben.sees('Also ask relays and the file server to delete what I left');
  await ben.ticks();
  await ben.clicks('Leave');
  await ben.clicks('Leave and tidy up');
  await ben.sees('Tidied up');
  // of their account, only the word that they have left stays
  const kept = [...relay.events.values()].filter(({ kind }) => kind === 30078);
  expect(kept.map(({ tags }) => tags.find(([name]) => name === 'l'))).toEqual([['l', 'quendle.rooms.v1']]);
  // Ben's messages and his one file are gone, while Ann's message is still on the relay.
  expect([bens(), messages().length > 0, files.blobs.size]).toEqual([[], true, 0]);
  await ben.clicks('Done');
  await ben.sees('No rooms on this device yet');
  // After "Done" the device holds no note about the deletion either.
  expect(await ben.evaluate(`Object.keys(localStorage).filter((name) => name.includes('deletion'))`)).toEqual([]);

  // The room still works for the one who stayed.
  await ann.write('Goodbye');
  await ann.sees('Goodbye');
  await Promise.all([ann.close(), ben.close()]);
});
