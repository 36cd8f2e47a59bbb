import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';

/** One person with two Nostr accounts, each in a signer of its own. */

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
let signers: readonly RemoteSigner[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-personas-'));
  relay = await startPublicRelay({ port: 0, file: join(folder, 'relay') });
  const open = (digit: string) => new RemoteSigner({ relays: [relay.url], personKey: digit.repeat(64) }).start();
  signers = await Promise.all(['1', '2'].map(open));
});

afterEach(async () => {
  await Promise.all(signers.map((signer) => signer.close()));
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function start() {
  const person = await startPerson({ relay: relay.url, profile: join(folder, 'profile') });
  return {
    ...person,
    connects: async (signer: RemoteSigner | undefined) => {
      await person.clicks('Paste bunker URI');
      await person.fills('Bunker URI', signer?.link ?? '');
      await person.clicks('Connect');
    },
    /** Opens the menu at the foot of the rail. */
    opensAccount: async () => {
      await person.clicksOn('.account-button');
      await person.sees('Sign out');
    },
    rooms: () => person.evaluate<string>(`document.getElementById('rooms').innerText`),
  };
}

test('each persona has its own rooms, and comes back with its signer after a restart', async () => {
  let ann = await start();
  await ann.clicks('Sign in');
  await ann.connects(signers[0]);
  await ann.sees('Signed in.');
  await ann.startsRoom('Ann', 'Saturday workshop');
  await ann.write('Who brings the tea?');
  await ann.sees('Who brings the tea?');
  await ann.fills('Message', 'I could');

  await ann.opensAccount();
  await ann.clicks('Switch persona…');
  await ann.fills('Name of a new persona (optional)', 'Work');
  await ann.clicks('Add a persona');
  await ann.connects(signers[1]);
  await ann.sees('Persona switched.');
  expect(await ann.rooms()).not.toContain('Saturday workshop');

  await ann.opensAccount();
  await ann.clicks('Switch persona…');
  await ann.clicks('Ann');
  await ann.sees('Persona switched.');
  await ann.clicks('Saturday workshop');
  await ann.sees('Who brings the tea?');
  expect(await ann.evaluate(`document.querySelector('#chatForm textarea').value`)).toBe('I could');
  await ann.clicks('Send');
  await ann.sees('I could');
  await ann.close();

  ann = await start();
  await expect.poll(() => ann.evaluate(`document.querySelector('.account-button').ariaLabel`)).toBe('Account of Ann');
  expect(await ann.rooms()).toContain('Saturday workshop');
  const kept = await ann.evaluate<string>(`JSON.stringify({ ...localStorage, ...sessionStorage })`);
  expect(kept).not.toContain('bunker://');
  await ann.close();
});
