import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';

/** A person whose key lies in a signer on another device signs in by it once, and is signed in at each start. */

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-signer-')), startPublicRelay()]);
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

const start = () => startPerson({ relay: relay.url, profile: join(folder, 'profile') });

const PERSON_KEY = `${'0'.repeat(63)}1`;
const newSigner = async () => {
  const signer = await new RemoteSigner({ relays: [relay.url], personKey: PERSON_KEY }).start();
  onTestFinished(() => signer.close());
  return signer;
};

test('a signer that scans the shown link signs in, is found again after a restart, and is not needed to sign out', async () => {
  const [signer, stranger] = await Promise.all([newSigner(), newSigner()]);
  let ada = await start();
  await ada.clicks('Sign in');
  await ada.clicks('Connect a Nostr signer');
  await ada.sees('Waiting for signer approval...');
  const link = await ada.evaluate<string>(`document.getElementById('obrin-login-nc-uri').value`);

  await stranger.scan(link, 'wrong');
  await ada.sees('Signer seen. Verifying approval...');
  await signer.scan(link);
  await ada.sees('Signed in.');
  await ada.close();

  // The signer has answered this program once, and does not know `connect`.
  const before = signer.asked.length;
  ada = await start();
  await expect.poll(() => signer.asked.slice(before)).toContain('get_public_key');
  await ada.startsRoom('Ada', 'Workshop');
  await expect.poll(() => signer.asked.slice(before)).toContain('sign_event');
  await ada.sees('Nothing has been said here yet');
  await ada.close();

  await signer.close();
  ada = await start();
  await ada.clicks('Workshop');
  await ada.sees('Nothing has been said here yet');
  await ada.sees('so you are in on this device’s pass for this room until');
  await ada.clicksOn('.account-button');
  await ada.clicks('Sign out');
  await ada.clicks('Close and sign out');
  await ada.sees('Signed out.');
  await expect.poll(ada.screen).not.toContain('Nothing has been said here yet');
  await ada.close();
});
