import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { PROGRAM_FOLDER } from '../testing/program.ts';

/** No host can have a name that ends in ".invalid". The program dials none of these. */
const NEVER_DIALLED = [
  // the program answers for both of them itself
  'app.quendle.invalid',
  'attachment.invalid',
  // stands in links as they are kept
  'quendle.invalid',
  // what else stands in a file is read as if it lay there
  'context.quendle.invalid',
  'file.invalid',
  // a file server and relays of earlier versions, by which old rooms are known
  'files-zero.quendle.invalid',
  'relay-zero.quendle.invalid',
  'relay-four.quendle.invalid',
  'relay-five.quendle.invalid',
  'relay-six.quendle.invalid',
];

const NAMES = /(?:[\w-]+\.)*quendle\.invalid|(?<=\/\/)[\w.-]+\.invalid/g;
const IN_A_SENTENCE = /\w (?:https:\/\/)?(?:[\w-]+\.)*quendle\.invalid/g;

test('the built program names no host that cannot exist, except those that it never dials', async () => {
  const files = (await readdir(PROGRAM_FOLDER, { recursive: true })).filter((name) =>
    /\.(js|html|json|css)$/.test(name),
  );
  const texts = await Promise.all(files.map((name) => readFile(join(PROGRAM_FOLDER, name), 'utf8')));
  const found = (pattern: RegExp) => new Set(texts.flatMap((text) => text.match(pattern) ?? []));
  expect([...found(NAMES)].filter((name) => !NEVER_DIALLED.includes(name))).toEqual([]);
  expect([...found(IN_A_SENTENCE)]).toEqual([]);
});

test('without a signer web application a person sees all other ways to sign in at once, and nothing that needs it', async () => {
  const ada = await startPerson({ relay: inject('relay') });
  onTestFinished(ada.close);
  await ada.clicks('Sign in');
  await ada.sees('A Nostr account is a key that only you have.');
  const ways = `[...document.querySelectorAll('.sign-in-methods strong')].map((each) => each.innerText)`;
  expect(await ada.evaluate(ways)).toEqual(['Connect a Nostr signer', 'Paste bunker URI', 'Paste private key']);
  await ada.clicks('Cancel');
  await ada.signsIn('1'.repeat(64));
  for (const name of ['People', 'Add a contact']) await ada.clicks(name);
  await ada.sees('Show my card');
  expect(await ada.screen()).not.toContain('Obrin');
});

test('the program itself shows how to run a relay', async () => {
  const ada = await startPerson({ relay: inject('relay') });
  onTestFinished(ada.close);
  for (const name of ['Settings', 'Nostr relays', 'How to run your own relay']) await ada.clicks(name);
  await ada.sees('reverse_proxy localhost:7777');
});
