import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { fromHex } from '../lib/crypto/bytes.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { answerRequest } from '../obrin-login/src/signer-app-fixture.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';
import { certificate } from '../testing/tls.ts';

const PERSON_KEY = `${'0'.repeat(63)}1`;

test('the person approves on the phone, whose signer signs for this device from then on', async () => {
  const [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-phone-')), startPublicRelay()]);
  const phone = await new RemoteSigner({ relays: [relay.url], personKey: PERSON_KEY }).start();
  onTestFinished(async () => {
    await phone.close();
    await relay.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const ada = await startPerson({
    relay: relay.url,
    profile: join(folder, 'profile'),
    signerApp: 'https://signer.example',
  });
  const approve = async (payload: object) => {
    await ada.sees('Waiting for approval…');
    await ada.sees('remaining');
    const link = await ada.evaluate<string>(`document.getElementById('obrin-login-open-obrin').href`);
    const now = Math.floor(Date.now() / 1000);
    await publish(relay.url, answerRequest(link, { secretKey: fromHex(PERSON_KEY), now, payload }));
  };

  await ada.clicks('Sign in');
  await ada.clicks('Use your phone');
  await approve({});
  await ada.sees('Your identity was approved, but a signing connection was not established.');

  await ada.clicks('Sign in');
  await ada.clicks('Use your phone');
  await approve({ bunkerUri: phone.link });
  await ada.sees('Signed in.');
  expect(phone.asked).toContain('get_public_key');
  await ada.close();
});

const publish = (relay: string, event: NostrEvent) =>
  new Promise<void>((resolve, reject) => {
    const socket = new WebSocket(relay, { ca: certificate().cert });
    socket.on('error', reject);
    socket.on('open', () => socket.send(JSON.stringify(['EVENT', event])));
    socket.on('message', () => {
      socket.close();
      resolve();
    });
  });
