import { execFile } from 'node:child_process';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { chromium } from 'playwright';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { filesIn } from '../desktop/src/program-files.ts';
import type { Session } from '../desktop/src/shell/chromium/connection.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { fromHex } from '../lib/crypto/bytes.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { evaluate } from '../testing/evaluate.ts';
import { type HomeServerOptions, startHomeServer, withDeviceLink } from '../testing/home-server.ts';
import { personAt, startPerson } from '../testing/person.ts';
import { PROGRAM_FOLDER, pressKey } from '../testing/program.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';
import { traces } from '../testing/traces.ts';
import { startWebPages } from '../testing/web-pages.ts';

/** The only build in which people can write to each other in private groups. */
const SETTINGS = { MLS_INVITATION_PROFILE: 'admin2', ACCOUNT_NETWORK_DEFAULT: 'private-invitations' };
const ROOT = resolve(import.meta.dirname, '..');
const KEY = '1'.repeat(64);
const TITLE = 'Private groups · device and restore protection';
const CONFIRMED = 'The witness confirmed this stored state just now.';

const BUILT = join(ROOT, 'dist/private-groups');
const programFiles = withDeviceLink(filesIn(BUILT));
beforeAll(async () => {
  const env = { ...process.env, ...SETTINGS };
  await promisify(execFile)(process.execPath, ['scripts/build.mjs'], { cwd: ROOT, env });
});

test('the shipped program contains nothing of private groups', async () => {
  const names = await readdir(join(PROGRAM_FOLDER, 'web'), { recursive: true });
  expect(names).toContain('index.html');
  expect(names.filter((name) => /mls/i.test(name))).toEqual([]);
  const partsOf = (folder: string) =>
    traces(join(folder, 'web'), ['quendle-mls-personas', 'yarneld witness', 'quendle-rendezvous-vault']);
  expect(await partsOf(PROGRAM_FOLDER)).toEqual([]);
  expect(await partsOf(BUILT)).not.toEqual([]);
});

type Person = ReturnType<typeof personAt> & { evaluate<T>(script: string): Promise<T> };
type HomeServer = Awaited<ReturnType<typeof startHomeServer>>;

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-groups-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

async function startServers(options: HomeServerOptions = {}) {
  const [relay, home] = await Promise.all([startPublicRelay(), startHomeServer(options)]);
  onTestFinished(async () => {
    await relay.close();
    await home.close();
  });
  return { relay, home };
}

const KEYS = ['Settings', 'Nostr relays', TITLE];

async function opensKeys(ann: Person, way: string): Promise<void> {
  for (const name of [way, 'Paste private key']) await ann.clicks(name);
  await ann.fills('nsec, ncryptsec or hex key', KEY);
  await ann.clicks('Sign in');
  await ann.sees('Signed in.');
  for (const name of KEYS) await ann.clicks(name);
}

/** After a restart, the page remembers the account whose keys it had. */
async function opensKeysAgain(ann: Person): Promise<void> {
  await ann.sees('Start a room');
  await ann.clicksOn('.account-button');
  await opensKeys(ann, 'Sign in again');
}

/** Gives the pairing code. */
async function protectsKeys(ann: Person, home: HomeServer): Promise<string> {
  await ann.clicks('Prepare this browser');
  await ann.fills('Tovrel relay addresses', home.url);
  const code = home.pairingCode();
  await ann.fills('Witness pairing code', code);
  await ann.clicks('Pair witness');
  await ann.clicks('Prepare keeper enrolment');
  await ann.clicks('Check witness now');
  await ann.sees('The witness refused this subject or writer.');
  home.keep(await ann.evaluate<string>(`document.getElementById('mlsWitnessCommand').value`));
  await ann.clicks('Check witness now');
  await ann.sees(CONFIRMED);
  await ann.clicks('Check MLS device');
  await ann.clicks('Create new MLS device');
  await ann.clicks('Continue');
  await ann.sees('Valid until');
  return code;
}

const unfoldsAll = (ann: Person) =>
  ann.evaluate(`document.querySelectorAll('dialog details').forEach((each) => { each.open = true; })`);

async function clearsKeys(ann: Person): Promise<void> {
  await unfoldsAll(ann);
  await ann.clicks('Clear local MLS keys');
  await ann.clicks('Clear MLS keys');
  await ann.sees('A retirement duty remains.');
}

/** The secrets by which the witness knows Ann's browser and her device signs. Only the page can read them, with the engine's keys. */
const OWN_SECRETS = `(async () => {
  const answer = (request) => new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  const open = async (key, sealed, ...place) => {
    const additionalData = new TextEncoder().encode(JSON.stringify(place));
    const way = { name: 'AES-GCM', iv: sealed.subarray(1, 13), additionalData };
    return JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt(way, key, sealed.subarray(13))));
  };
  const persona = '${publicKeyOf(fromHex(KEY))}';
  const database = await answer(indexedDB.open('quendle-mls-personas-v1'));
  const all = (store) => answer(database.transaction(store).objectStore(store).getAll());
  const [{ revision, sealed }] = await all('personas');
  const { outer, inner } = (await all('keys')).find((each) => each.outer);
  const objects = await all('objects');
  database.close();
  const { installation, writerSeed, active } = await open(outer, sealed, 'quendle.mls-persona', 1, persona, revision);
  const [object] = active.vault;
  const place = ['quendle.mls-persona.object', 1, persona, installation, 'vault', object.id, null];
  const { device } = await Promise.any(objects.map((each) => open(inner, each, ...place)));
  return [writerSeed, device.scalar];
})()`;

test('Ann protects her keys, finds them protected after a restart, and can forget them without her witness', async () => {
  const folder = await newFolder();
  const { relay, home } = await startServers();
  const open = () => startPerson({ relay: relay.url, programFiles, profile: join(folder, 'ann') });
  let ann = await open();
  // such a build reaches no public relays by itself, and calls it so
  await opensKeys(ann, 'Connect signer');
  const code = await protectsKeys(ann, home);
  const secrets = await ann.evaluate<string[]>(OWN_SECRETS);
  expect(secrets).toEqual([expect.stringMatching(/^[0-9a-f]{64}$/), expect.stringMatching(/^[0-9a-f]{64}$/)]);
  await ann.close();
  const sought = [code, KEY, ...secrets, ...[KEY, ...secrets].map(fromHex)];
  expect(await traces(folder, sought)).toEqual([]);

  ann = await open();
  await opensKeysAgain(ann);
  await ann.clicks('Check MLS device');
  await ann.sees('Valid until');
  await expect.poll(ann.screen).toContain(CONFIRMED);
  await unfoldsAll(ann);
  await ann.sees('ask an admin of each group to remove it there');
  await ann.clicks('Check retained requests');
  await ann.sees('No retained device requests are recorded for this account.');

  await home.close();
  await clearsKeys(ann);
  await ann.clicks('Close');
  await ann.clicks('Settings');
  await ann.clicksOn('[data-opens=account]');
  for (const name of ['Forget this browser', 'Forget this browser', 'Forget all the same']) await ann.clicks(name);
  const databases = () =>
    ann.evaluate<string>(`indexedDB.databases().then((all) => all.map(({ name }) => name).join())`).catch(() => 'mls');
  await expect.poll(databases).not.toContain('mls');
  await ann.close();
  expect(await traces(folder, sought)).toEqual([]);
});

test('a change that Ann makes to her keys in one window counts in the other', async () => {
  const { relay, home } = await startServers();
  const pages = await startWebPages(
    { relays: [relay.url], fileServers: [relay.url.replace('wss', 'https')] },
    programFiles,
  );
  onTestFinished(pages.close);
  const engine = await chromium.launch({
    executablePath: findBrowser() ?? 'chromium',
    args: ['--ignore-certificate-errors'],
  });
  onTestFinished(() => engine.close());
  const browser = await engine.newContext({ ignoreHTTPSErrors: true });

  async function openWindow(): Promise<Person> {
    const page = await browser.newPage();
    await page.goto(pages.address);
    const line = await browser.newCDPSession(page);
    const session = { send: line.send.bind(line) } as unknown as Session;
    const own = {
      evaluate: <T>(script: string) => evaluate<T>(session, script),
      press: (key: string, modifiers = 0) => pressKey(session, key, modifiers),
    };
    return { ...personAt({ ...own, shell: { page: () => session } }), evaluate: own.evaluate };
  }

  const ann = await openWindow();
  await opensKeys(ann, 'Connect signer');
  await protectsKeys(ann, home);
  await unfoldsAll(ann);
  await ann.fills('Yarnel node identifier', '9'.repeat(64));
  await ann.clicks('Review permission');
  await ann.clicks('Continue');
  await ann.sees('Withdraw permission');

  const other = await openWindow();
  await opensKeysAgain(other);
  await other.clicks('Check MLS device');
  await other.sees('Valid until');
  await unfoldsAll(other);
  const isOpen = () => ann.evaluate(`document.getElementById('mlsWitnessSettings') !== null`);
  expect(await isOpen()).toBe(true);
  await other.clicks('Withdraw permission');
  await other.clicks('Confirm');
  await expect.poll(isOpen).toBe(false);

  await other.sees('Valid until');
  await clearsKeys(other);
  const [, subject] = /Old subject from sealed state: ([0-9a-f]{64})/.exec(await other.screen()) ?? [];
  home.keep(`yarneld witness retire --subject ${subject}`);
  await ann.clicks(TITLE);
  await ann.sees('This installation is fenced.');
  await ann.clicks('Check witness now');
  await ann.clicks('Prepare this browser');
  await ann.sees('Installation prepared locally.');
});

/** Starts a person whose keys are protected, and whose signer has handed out the key for private groups. */
async function joinsIn({ relay, home }: Awaited<ReturnType<typeof startServers>>, folder: string, digit: string) {
  const signer = await new RemoteSigner({ relays: [relay.url], personKey: digit.repeat(64) }).start();
  const person = await startPerson({ relay: relay.url, programFiles, profile: join(folder, digit) });
  onTestFinished(async () => {
    await person.close();
    await signer.close();
  });
  for (const name of ['Connect signer', 'Paste bunker URI']) await person.clicks(name);
  await person.fills('Bunker URI', signer.link);
  await person.clicks('Connect');
  await person.sees('Signed in.');
  for (const name of KEYS) await person.clicks(name);
  await protectsKeys(person, home);
  for (const name of ['Close', 'Back']) await person.clicks(name);
  await person.clicksOn('[data-opens=account]');
  for (const name of ['More for your Nostr account', 'Set up this browser']) await person.clicks(name);
  await person.sees('This browser now holds rendezvous child 0.');
  for (const name of ['Back', 'Back', 'Nostr relays', 'Private groups']) await person.clicks(name);
  await person.fills('Tovrel relay addresses', home.url);
  await person.fills('Room pairing code', home.pairingCode());
  await person.clicks('Pair room connection');
  await person.sees('Room connection paired.');
  return Object.assign(person, { persona: signer.personPubkey });
}

type Member = Awaited<ReturnType<typeof joinsIn>>;

async function unfolds(person: Person, title: string): Promise<void> {
  await person.sees(title);
  await person.evaluate(
    `[...document.querySelectorAll('summary')].find((each) => each.innerText.trim() === '${title}').click()`,
  );
}

/** The bytes in a field, which the person hands on to another. */
const bytesIn = async (person: Person, id: string) => {
  const read = () => person.evaluate<string>(`document.getElementById('${id}').value`);
  await expect.poll(read).not.toBe('');
  return read();
};

/** Presses what asks for a permission, and gives it as often as it is asked for. */
async function allows(person: Member, press: string, ...permissions: readonly string[]): Promise<void> {
  await person.clicks(press);
  for (const permission of permissions) {
    await person.sees(permission);
    await person.clicks('Allow');
  }
}

const TO_ASK_HOME = 'Authenticate contracted MLS requests to this box';
const TO_JOIN = 'Sign MLS leaf bindings for this box';
const SAVED = 'Private invitation action saved';
const GUEST_KEYS = [
  'Intended person’s public key',
  'Intended enrolled device',
  'Intended rendezvous key',
  'Intended leaf home node',
];

/** The two hand each other texts by a private way of their own. `keeper` keeps their home server. */
async function bringsIn(inviter: Member, guest: Member, keeper: Member): Promise<void> {
  for (const each of new Set([inviter, guest, keeper])) await each.clicks('Private invitations (named device admins)');
  await guest.clicks('I was invited');
  await allows(guest, 'Show my keys for an invitation', TO_ASK_HOME);
  await guest.sees('Leaf home node');
  const keys = await guest.evaluate<string[]>(
    `[...document.querySelectorAll('dialog dd')].map((each) => each.innerText)`,
  );
  for (const [at, label] of GUEST_KEYS.entries()) await inviter.fills(label, keys[at] ?? '');
  await allows(inviter, 'Review and issue private invitation', 'Sign this experimental invitation once?');
  await guest.fills('Private invitation bytes', await bytesIn(inviter, 'mls-invitation'));
  await guest.fills('Expected inviter from your trusted private contact (enter independently)', inviter.persona);
  await guest.fills('Local joined room name', 'Garden');
  await allows(guest, 'Review trusted inviter and accept privately', 'Accept this invitation from', TO_JOIN);

  await inviter.fills('Private response envelope', await bytesIn(guest, 'mls-response'));
  await inviter.clicks('Record exact response with witness');
  await inviter.sees(SAVED);
  await inviter.clicks('Export private package registration request');
  const request = await bytesIn(inviter, 'mls-request');
  await keeper.clicks('I keep the node');
  await keeper.fills('Private package request (for a separately authorised keeper)', request);
  await allows(keeper, 'Register package as the selected node’s keeper', 'Register this private Welcome package');
  const receipt = await bytesIn(keeper, 'mls-receipt');
  await inviter.clicks('I invite');
  await inviter.fills('Private node-signed registration receipt', receipt);
  await inviter.clicks('Verify keeper receipt and propose member Add');
  await inviter.sees(SAVED);
  for (const each of new Set([inviter, guest, keeper])) await each.clicks('Back');
}

async function opensGarden(person: Member): Promise<void> {
  await unfolds(person, 'Saved MLS rooms');
  await person.clicks('Check saved MLS rooms');
  await person.sees('Saved rooms checked with the current witness.');
  await person.clicksOn('dialog li > .folded-row');
  await person.sees('Queue message');
}

async function runsRound(person: Member): Promise<void> {
  await person.clicks('Run one manual round');
  await person.sees('Bounded round finished');
}

async function says(person: Member, text: string): Promise<void> {
  await person.fills('Message', text);
  await person.clicks('Queue message');
  await person.sees(SAVED);
  await runsRound(person);
}

test('Ann makes a private group, and its members read what is written there', async () => {
  const folder = await newFolder();
  const servers = await startServers({ folder: join(folder, 'home') });
  const joins = (digit: string) => joinsIn(servers, folder, digit);
  const [ann, ben, cem] = await Promise.all([joins('1'), joins('2'), joins('3')]);
  await ann.fills('Room name', 'Garden');
  await allows(ann, 'Create private group (named device admins)', TO_ASK_HOME, TO_JOIN);
  await ann.sees('saved locally with its witness and installation confirmed.');

  await bringsIn(ann, ben, ann);
  for (const each of [ann, ben]) {
    await opensGarden(each);
    await runsRound(each);
  }
  await ann.clicks('Make this device an admin');
  await ann.sees(SAVED);
  for (const each of [ann, ben]) {
    await runsRound(each);
    await each.clicks('Back');
  }

  await bringsIn(ben, cem, ann);
  for (const each of [ben, ann, cem]) {
    await opensGarden(each);
    await runsRound(each);
  }
  await says(ann, 'Who waters the beans?');
  await says(ben, 'I can on Monday.');
  await says(cem, 'And I on Friday.');
  for (const each of [ann, ben, cem]) {
    await runsRound(each);
    for (const text of ['the beans?', 'on Monday.', 'on Friday.']) await each.sees(text);
  }

  await ann.evaluate(`[...document.querySelectorAll('dialog .danger')].at(-1).click()`);
  await ann.clicks('Remove');
  await ann.sees(SAVED);
  await runsRound(ann);
  await says(ann, 'The key lies under the stone.');
  await runsRound(ben);
  await ben.sees('under the stone.');
  await cem.clicks('Run one manual round');
  await cem.sees('no longer in the group');
  expect(await cem.screen()).not.toContain('under the stone.');
  const said = ['Who waters the beans?', 'And I on Friday.', 'The key lies under the stone.'];
  expect(await traces(folder, said)).toEqual([]);
});
