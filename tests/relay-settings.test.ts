import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { systemClock } from '../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { personAt } from '../testing/person.ts';
import { startProgram } from '../testing/program.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';

/** Secret 1, as a person would paste it. */
const KEY = 'nsec1qqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqqsmhltgl';
const SECRET = new Uint8Array(32).with(31, 1);

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-relays-'));
});
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));

const publish = async (url: string, event: NostrEvent) => {
  const pool = new RelayPool([url], { openSocket: (at) => new WebSocket(at), clock: systemClock, random: Math.random });
  await pool.publish(event);
  pool.close();
};

test('a person goes by their public name, and sees how each relay does while one is off', async () => {
  const steady = await startPublicRelay();
  let other = await startPublicRelay();
  const port = Number(new URL(other.url).port);
  const profile = { kind: 0, created_at: 1_700_000_000, tags: [], content: '{"name":"Ada Public"}' };
  await publish(steady.url, signEvent(profile, SECRET));
  const program = await startProgram({
    profile: join(folder, 'ada'),
    endpoints: { relays: [steady.url, other.url], fileServers: ['https://127.0.0.1:9'] },
    certificate: publicKeyHash(certificate().cert),
  });
  const person = personAt(program);
  const health = () =>
    program.evaluate<string[]>(`[...document.querySelectorAll('.relay-health')].map((each) => each.innerText)`);
  const shows = (...states: readonly string[]) =>
    expect.poll(health).toEqual(states.map((state) => expect.stringMatching(`^${state}`)));

  await person.signsIn(KEY);
  await person.clicks('Settings');
  await person.clicks('Privacy');
  const lookUpOrNot = () => person.clicksOn('#lookupProfiles');
  const account = () => program.evaluate<string>(`document.querySelector('.account-button').ariaLabel`);
  await lookUpOrNot();
  await expect.poll(account).toMatch(/^Account of npub1/);
  await lookUpOrNot();
  await expect.poll(account).toBe('Account of Ada Public');

  await person.clicks('Settings');
  await person.clicks('Nostr relays');
  await shows('Connected', 'Connected');
  await other.close();
  await shows('Connected', 'Disconnected');
  other = await startPublicRelay({ port });
  await shows('Connected', 'Connected');

  await person.clicks(`Remove ${steady.url}`);
  await person.clicks('Apply changes');
  await person.sees('Saved on this device. Connections updated.');
  await shows('Connected');
  await person.clicks('Close');

  await person.clicks('Account of Ada Public');
  for (const name of ['Switch persona…', 'Add a persona', 'Connect a Nostr signer']) {
    await person.clicks(name);
  }
  await person.sees('Waiting for signer approval...');
  const link = await program.evaluate<string>(`document.getElementById('obrin-login-nc-uri').value`);
  expect(new URL(link).searchParams.getAll('relay')).toEqual([other.url, steady.url]);
  await program.close();
  await Promise.all([steady.close(), other.close()]);
});
