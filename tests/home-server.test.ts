import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { filesIn } from '../desktop/src/program-files.ts';
import { startHomeServer, withDeviceLink } from '../testing/home-server.ts';
import { startPerson } from '../testing/person.ts';
import { PROGRAM_FOLDER } from '../testing/program.ts';
import { startPublicRelay } from '../testing/relay.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-home-'));
  // nearly as much as a home server takes
  await writeFile(join(folder, 'recipes.txt'), 'Tea and bread. '.repeat(4_000_000));
});
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));

const key = (digit: string) => digit.repeat(64);

test('two people take their room to a home server, where no public relay hears of it, and back', async () => {
  const heard: string[] = [];
  const relay = await startPublicRelay({ refuse: (message) => void heard.push(JSON.stringify(message)) });
  const home = await startHomeServer();
  const programFiles = withDeviceLink(filesIn(PROGRAM_FOLDER));
  const open = (name: string) => startPerson({ relay: relay.url, programFiles, profile: join(folder, name) });
  let ann = await open('ann');
  const ben = await open('ben');
  type Person = typeof ann;

  const pairs = async (person: Person) => {
    for (const name of ['Settings', 'Privacy', 'Yarnel connection']) await person.clicks(name);
    await person.fills('Tovrel relays', home.url);
    await person.clicks('Connect');
    await person.sees('Ready to pair.');
    await person.fills('Pairing code', home.pairingCode());
    await person.clicks('Pair');
    await person.sees('Yarnel paired and saved on this browser.');
    await person.clicks('Close');
    await person.clicks('Chats');
  };
  const leavesDetails = async (person: Person) => {
    await person.clicks('Close');
    await person.clicks('Close');
  };
  const opensRouting = async (person: Person) => {
    await person.clicks('Room info');
    await person.clicks('Yarnel room routing');
    await person.sees('Private relay');
  };

  await ann.signsIn(key('1'));
  await ben.signsIn(key('2'));
  await pairs(ann);
  await pairs(ben);
  await ann.startsRoom('Ann', 'Kitchen');
  await ben.opens(await ann.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Continue with your Nostr account');
  await ben.write('Hello from outside');
  await ann.sees('Hello from outside');
  const room = [...relay.events.values()].find(({ kind }) => kind === 1460)?.tags.find(([name]) => name === 'd')?.[1];

  await opensRouting(ann);
  await ann.clicksOn('#keepsRoomRelay');
  await ann.clicks('Activate');
  await ann.sees('This room now uses its selected private relay');
  await leavesDetails(ann);
  await opensRouting(ben);
  await ben.clicks('Activate');
  await ben.sees('This room now uses its selected private relay');
  await leavesDetails(ben);

  heard.length = 0;
  await ann.write('Now at home');
  await ben.sees('Now at home');
  await ann.clicks('Room info');
  await ann.clicks('Remove Ben');
  await ann.sees('Withdraw this room’s Yarnel permissions before removing anybody.');
  const offered = await ann.screen();
  for (const name of ['Recover from', 'End room', 'Self-destruct']) expect(offered).not.toContain(name);
  await ann.clicks('Close');
  for (const [name, purpose] of [
    ['Forget room…', 'forgetting it'],
    ['Leave and tidy up…', 'public cleanup'],
  ]) {
    await ann.clicks('Menu for Kitchen');
    await ann.clicks(name as string);
    await ann.sees(`Withdraw this room’s Yarnel permissions before ${purpose}.`);
  }
  await ann.close();
  ann = await open('ann');
  await ann.clicks('Kitchen');
  await ann.sees('Sign in as the account that selected this room’s private relay.');
  await ann.clicksOn('.account-button');
  for (const name of ['Sign in again', 'Paste private key']) await ann.clicks(name);
  await ann.fills('nsec, ncryptsec or hex key', key('1'));
  await ann.clicks('Sign in');
  await ben.write('Welcome back');
  await ann.sees('Welcome back');
  const { send } = ben.shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [join(folder, 'recipes.txt')] });
  await ben.sees('recipes.txt');
  await ben.write('All our recipes');
  await ben.clicks('Allow');
  await ann.sees('All our recipes');
  await ann.clicks('Open');
  await ann.sees('Tea and bread');
  expect(home.blobs.size).toBe(1);
  expect(heard.filter((frame) => frame.includes(String(room)))).toEqual([]);

  await opensRouting(ann);
  await ann.clicks('Withdraw');
  await ann.sees('The local room selection was withdrawn.');
  await leavesDetails(ann);
  await ann.write('Outside again');
  await expect.poll(() => heard.some((frame) => frame.includes(String(room)))).toBe(true);

  await opensRouting(ben);
  await ben.clicks('Withdraw');
  await ben.sees('The local room selection was withdrawn.');
  await leavesDetails(ben);
  await ben.sees('Outside again');
  for (const name of ['More', 'End room for everyone…', 'End room']) await ann.clicks(name);
  await ben.sees('ended');
  for (const name of ['Settings', 'Privacy', 'Yarnel connection', 'Private uploads']) await ben.clicks(name);
  await ben.clicks('Delete this upload');
  await ben.sees('The box confirmed deletion of your upload.');
  expect(home.blobs.size).toBe(0);
  await leavesDetails(ben);
  for (const name of ['Chats', 'Settings']) await ben.clicks(name);
  await ben.clicksOn('[data-opens=account]');
  for (const name of ['Forget this browser', 'Forget this browser']) await ben.clicks(name);
  await expect
    .poll(() => ben.evaluate(`document.body.innerText.includes('Welcome to Quendle')`).catch(() => false))
    .toBe(true);
  await Promise.all([ann.close(), ben.close()]);
  await Promise.all([relay.close(), home.close()]);
});
