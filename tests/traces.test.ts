/*
 * Looks through everything that the program leaves on the disk for words, names, keys and links
 * that must not be readable there. The first test lets two people do as much as possible, makes
 * the engine write down the state of their pages, and searches their profiles twice: while both
 * run, and after one page has crashed and both have closed. The second test starts the program on
 * a profile with planted history files and checks that the links are gone while stored settings
 * remain. Every search goes through `traces`, which gives back the hits.
 */
import { randomBytes } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { npubEncode, nsecEncode } from 'nostr-tools/nip19';
import { getPublicKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test, vi } from 'vitest';
import { toBase64url, toHex } from '../lib/crypto/bytes.ts';
import { parseRoomLink } from '../lib/room/links/room-link.ts';
import { atBoards } from '../testing/boards-frame.ts';
import { startBox } from '../testing/box.ts';
import { addsBox, opensHistory } from '../testing/box-owner.ts';
import { startFiles } from '../testing/files.ts';
import { startServer } from '../testing/local-server.ts';
import { startOtherMessenger } from '../testing/other-messenger.ts';
import { personAt } from '../testing/person.ts';
import { startProgram } from '../testing/program.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { traces } from '../testing/traces.ts';

/**
 * The answer to any request for a profile picture in the first test.
 */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Registers the removal with the running test, so it must be called from inside one. Such hooks
 * run in reverse order: a folder that is made first is removed last, after the programs and
 * servers that were registered later have closed.
 */
async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-traces-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

test('nothing that people say, type or open can be read on the disk, while the program runs and after it', async () => {
  const folder = await newFolder();
  // what the engine would put beside the profile lands here as well
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'));
  vi.stubEnv('XDG_CACHE_HOME', join(folder, 'cache'));
  const relay = await startPublicRelay();
  onTestFinished(() => relay.close());
  const files = await startFiles();
  onTestFinished(() => files.close());

  // Each person gets a profile below the one folder, so that a single search covers both of them.
  // Further arguments go to the program as they are; Ann gets her invitation that way.
  async function start(name: string, ...args: string[]) {
    const program = await startProgram({
      profile: join(folder, name),
      endpoints: { relays: [relay.url], fileServers: [files.url] },
      certificate: publicKeyHash(certificate().cert),
      args,
    });
    const person = personAt(program);
    /** Lets the engine write down what stands on the page now, until a field that asks for it is there. */
    async function isKept(): Promise<void> {
      // New for each call, so that a mark from an earlier call cannot pass for this one.
      const mark = `mark ${randomBytes(8).toString('hex')}`;
      await program.evaluate(`(async () => {
        const field = document.createElement('input');
        field.value = '${mark}';
        document.body.append(field);
        await null;
        field.autocomplete = 'on';
      })()`);
      // Each try gives the history entry a new state, so that there is something to write down
      // again, and then searches the profile of this person only.
      const marks = async () => {
        await program.evaluate(`history.replaceState(Math.random(), '')`);
        return traces(join(folder, name), [mark]);
      };
      // Once the mark is on the disk, the engine has saved the page. Without this wait, a search
      // that finds nothing could just mean that nothing had been written yet.
      await expect.poll(marks, { interval: 500 }).toHaveLength(1);
    }
    return { ...program, ...person, isKept };
  }

  // Kept as raw bytes, because the search at the end looks for this key in several spellings. It
  // is also the key of the box's keeper further down.
  const key = randomBytes(32);
  const ada = await start('ada');
  await ada.signsIn(nsecEncode(key));
  // A counter-check: this one may be readable, and the search at the end has to find it.
  await ada.evaluate(`localStorage.setItem('test', 'a plain setting')`);
  await ada.startsRoom('Ada of the hill', 'Saturday workshop');
  await ada.clicks('Invite');
  const link = await ada.evaluate<string>(`document.getElementById('shareUrl').value`);

  const ann = await start('ann', link);
  await ann.fills('Your name', 'Ann of the lake');
  await ann.clicks('Sign in');
  await ann.clicks('Paste private key');
  await ann.fills('nsec, ncryptsec or hex key', 'ncryptsec1 of Ann');
  await ann.fills('Password for this encrypted key', 'open sesame');
  await ann.clicks('Show password');
  // Has to come before Escape, while the key and its password, shown in plain letters, still stand
  // in Ann's form.
  await Promise.all([ada.isKept(), ann.isKept()]);
  await ann.press('Escape');
  await ada.clicks('Close');
  await ann.clicks('Join');
  await ann.sees('Nothing has been said here yet');
  await ada.write('Who brings the tea?');
  await ann.sees('Who brings the tea?');
  // Typed but not sent: a draft must not be readable either.
  await ada.fills('Message', 'And the biscuits');
  await ada.isKept();

  const cem = await startOtherMessenger(relay.url, randomBytes(32));
  onTestFinished(cem.close);
  await cem.publishInbox(relay.url);
  // Cem's key is part of the picture's address, so a cache that kept the address would tell whom
  // Ada knows.
  const pictures = await startServer(0, certificate(), (_, answer) => {
    answer.writeHead(200, { 'Content-Type': 'image/png', 'Access-Control-Allow-Origin': '*' }).end(PIXEL);
  });
  onTestFinished(pictures.close);
  await cem.publishProfile({ name: 'Cem of the wood', picture: `https://${pictures.host}/${cem.pubkey}.png` });
  for (const name of ['People', 'Set up', 'Save']) await ada.clicks(name);
  await ada.sees('Your Nostr inbox relays were published.');
  await ada.clicks('Close');
  await ada.fills('Find a person', npubEncode(cem.pubkey));
  await ada.press('Enter');
  await cem.write(getPublicKey(key), 'Under the rose');
  await ada.sees('Under the rose');
  await ada.types('Nobody else knows');
  await ada.press('Enter');
  await ada.sees('Sent to their inbox relay');
  await ada.types('Come at nine');
  // Only a picture that has loaded has really been fetched, and could have left something in a
  // cache.
  await expect
    .poll(() => ada.evaluate<number>(`document.querySelectorAll('#peopleRows .avatar-picture.loaded').length`))
    .toBe(1);
  // Nobody runs under this key. Dan only serves to see whether a blocked person can be read from
  // the disk.
  const dan = getPublicKey(randomBytes(32));
  await ada.fills('Find a person', npubEncode(dan));
  await ada.press('Enter');
  // How somebody without a name is shown: the first ten characters, which are "npub1" and five
  // more, then an ellipsis and the last four.
  const shown = `${npubEncode(dan).slice(0, 10)}…${npubEncode(dan).slice(-4)}`;
  for (const name of [`More for ${shown}`, `Block ${shown}`]) await ada.clicks(name);
  await ada.sees('is blocked on this device.');
  const box = await startBox(relay.url, { keeperSk: key });
  onTestFinished(box.close);
  await addsBox(ada, box.contactCard());
  await opensHistory(ada);
  for (const name of ['Bring the next windows home', 'Bring it home']) await ada.clicks(name);
  await ada.sees('completed relay/class request');
  // Nothing matches, and nothing has to: the secret here is what Ada searches for.
  await ada.fills('Search imported history on this device', 'the lilies of the valley');
  await ada.press('Enter');
  await ada.sees('0 matching items shown.');
  await ada.isKept();
  await ada.clicks('Boards');
  await ada.clicks('Your own boards');
  const board = atBoards(ada);
  await board.makes('Summer party');
  await board.sees('To do');
  await board.adds('Add a card to To do', 'Borrow the lanterns');
  await expect.poll(board.cards).toContain('Borrow the lanterns');
  const boardLink = await board.shares();
  // In a folder of its own, since the plan lies there in plain text, and a search of the main
  // folder would find it.
  const plan = join(await newFolder(), 'Plan of the meadow.txt');
  await writeFile(plan, 'The stage stands by the oak');
  await board.keepsFilesOn(files.url);
  await board.clicks('Borrow the lanterns');
  await board.drops(plan);
  await board.sees('Download');
  // Filled in but not added, so these words exist only in the field when the page is written down.
  await board.fills('Add a card to To do', 'Ask about the hall');
  await ada.isKept();

  const bearer = parseRoomLink(link).invitation?.bearer ?? new Uint8Array();
  // Guards the search below: if the link had no invitation, the empty fallback would take the
  // place of a real secret.
  expect(bearer).toHaveLength(32);
  // Words are searched for as they were typed, links by the part after the "#". The account key
  // and the room's bearer are searched for as raw bytes, as hex and as base64url, the account key
  // as nsec too.
  const secrets = [
    'Saturday workshop',
    'Ada of the hill',
    'Ann of the lake',
    'Who brings the tea?',
    'And the biscuits',
    'Under the rose',
    'Nobody else knows',
    'Come at nine',
    'the lilies of the valley',
    box.node,
    'Cem of the wood',
    cem.pubkey,
    npubEncode(cem.pubkey),
    dan,
    npubEncode(dan),
    'Summer party',
    'Borrow the lanterns',
    'Ask about the hall',
    'Plan of the meadow',
    'The stage stands by the oak',
    new URL(boardLink).hash.slice(1),
    'ncryptsec1 of Ann',
    'open sesame',
    nsecEncode(key),
    new URL(link).hash.slice(1),
    ...[key, bearer].flatMap((secret) => [secret, toHex(secret), toBase64url(secret)]),
  ];
  expect(await traces(folder, secrets)).toEqual([]);

  // a page that crashes has all of it in its memory
  const crashed = new Promise<void>((resolve) => void ann.shell.page().on('Inspector.targetCrashed', () => resolve()));
  ann.shell
    .page()
    .send('Page.crash')
    .catch(() => {}); // a crashed page does not answer
  await crashed;
  await ann.close();
  // else the window asks before it closes
  await board.adds('Add a card to To do', 'Ask about the hall');
  await expect.poll(board.cards).toContain('Ask about the hall');
  await ada.close();
  // Shows that the search does find what is readable: the plain setting turns up in Local Storage.
  // Only then does the empty result for the secrets mean something.
  expect(await traces(folder, ['a plain setting'])).toEqual([expect.stringContaining('Local Storage')]);
  expect(await traces(folder, secrets)).toEqual([]);
  // A crash dump would be a copy of the page's memory, so none may lie anywhere in the folder.
  expect((await readdir(folder, { recursive: true })).filter((file) => file.endsWith('.dmp'))).toEqual([]);
});

test('a profile of an early version loses the links in it, and nothing that pages stored', async () => {
  const profile = await newFolder();
  const folder = join(profile, 'engine', 'Default');
  // The first run makes a real profile with a stored setting. The history files are planted only
  // after it has closed, so that the next start is the one that meets them.
  const first = await startProgram({ profile });
  await first.evaluate(`localStorage.setItem('quendle.text-size', '1')`);
  await first.close();
  for (const name of ['History', 'History-journal', 'Sessions/Tabs_1', 'Top Sites', 'segmentation_platform/ukm_db']) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), 'https://app.quendle.invalid/j/#secret-of-a-room');
  }
  // History is switched on here, next to a value of its own. The second start has to turn the
  // switch and leave that value alone, which the last check compares.
  await writeFile(
    join(folder, 'Preferences'),
    JSON.stringify({ history: { saving_disabled: false }, own: { kept: 1 } }),
  );

  const second = await startProgram({ profile });
  expect(await traces(profile, ['secret-of-a-room'])).toEqual([]);
  expect(await second.evaluate(`localStorage.getItem('quendle.text-size')`)).toBe('1');
  await second.close();
  const preferences = JSON.parse(await readFile(join(folder, 'Preferences'), 'utf8'));
  expect(preferences).toMatchObject({ history: { saving_disabled: true }, own: { kept: 1 } });
});
