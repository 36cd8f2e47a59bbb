/*
 * Runs the identity store against real files in a fresh temporary folder, with a keyring that can
 * be made to vanish. The tests follow an identity from creation through loading to removal, then
 * damage one field at a time to see it refused. The last two cover what an identity is built from:
 * the public key of its pairing secret and the list of control relays.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { KeyStorage } from '../shell/shell.ts';
import { controlRelayList, pickControlRelays } from './control-relays.ts';
import { createRelayIdentity, pairingPublicKey } from './identity.ts';

const ANN = 'a'.repeat(64);
const RELAYS = ['wss://relay.example/'];

let profile: string;
beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quendle-relay-'));
});
afterEach(() => rm(profile, { recursive: true, maxRetries: 5 }));

/** A keyring that seals a text by turning it around. */
function createKeyring() {
  const turned = (text: string) => [...text].reverse().join('');
  let isThere = true;
  const keys: KeyStorage = {
    available: async () => isThere,
    seal: async (text) => new TextEncoder().encode(turned(text)),
    unseal: async (data) => turned(new TextDecoder().decode(data)),
  };
  return {
    keys,
    vanish() {
      isThere = false;
    },
  };
}

test('an identity is kept sealed, for its owner alone, until it is removed', async () => {
  const { keys } = createKeyring();
  const folder = join(profile, 'call-relay');
  const store = createRelayIdentity({ folder, keys });
  expect(await store.load()).toBeNull();
  // Both start together on purpose: create notes its pending write before it returns, and load
  // waits for that write, so load finds the new identity instead of null.
  const [made, loaded] = await Promise.all([store.create(ANN, RELAYS), store.load()]);
  expect(loaded).toEqual(made);
  expect(made.listenPort).toBeGreaterThanOrEqual(20_000);
  expect(made.listenPort).toBeLessThan(40_000);
  expect(await readdir(folder)).toEqual(['identity.bin']);
  expect((await stat(join(folder, 'identity.bin'))).mode & 0o777).toBe(0o600);
  expect(await readFile(join(folder, 'identity.bin'), 'utf8')).not.toContain(made.turnSecret);

  // Puts a file where the node would keep its state, so that the empty folder below proves that
  // remove deletes both files.
  await writeFile(store.stateFile, '{}');
  await store.remove();
  expect(await readdir(folder)).toEqual([]);
});

test('without a keyring no identity is written, and a written one cannot be read', async () => {
  const { keys, vanish } = createKeyring();
  const store = createRelayIdentity({ folder: profile, keys });
  await store.create(ANN, RELAYS);
  vanish();
  // A missing file would give null even without a keyring. The error comes only because an
  // identity is there and cannot be unsealed.
  await expect(store.load()).rejects.toMatchObject({ code: 'ERR_NO_KEYCHAIN' });
  await store.remove();
  // The keyring is asked before anything is written, so a refused create leaves the folder empty.
  await expect(store.create(ANN, RELAYS)).rejects.toMatchObject({ code: 'ERR_NO_KEYCHAIN' });
  expect(await readdir(profile)).toEqual([]);
});

test.each<[string, object]>([
  ['a seventh field', { more: 1 }],
  ['another version', { v: 2 }],
  ['capitals', { participant: 'A'.repeat(64) }],
  ['a port of others', { listenPort: 40_000 }],
  ['no secret key', { pairingSecret: '0'.repeat(64) }],
  ['a relay without a name', { controlRelays: ['wss://192.0.2.1/'] }],
])('an identity with %s is not taken', async (_name, change) => {
  const { keys } = createKeyring();
  const store = createRelayIdentity({ folder: profile, keys });
  // The public key is derived and never stored. Left in, it would be a surplus field, and every
  // row would be refused for that instead of for its own change.
  const { pairingPublicKey: _, ...made } = await store.create(ANN, RELAYS);
  await writeFile(join(profile, 'identity.bin'), await keys.seal(JSON.stringify({ ...made, ...change })));
  await expect(store.load()).rejects.toMatchObject({ code: 'ERR_IDENTITY' });
});

test('the node knows its owner by the public key of the pairing secret', async () => {
  // 32 bytes counting up from 0x40 to 0x5f, written as 64 hex digits.
  const secret = Array.from({ length: 32 }, (_, index) => (0x40 + index).toString(16)).join('');
  expect(await pairingPublicKey(secret)).toBe('36b341ece77e1fc4c270c6cedc987f8f3d217be3ad4922cbc64db8c40a77f737');
  // The order of the secp256k1 curve. A secret key must be above zero and below this number, so
  // the order itself is the smallest value that is too large.
  const order = 'fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141';
  for (const none of ['0'.repeat(64), order, 'x']) await expect(pairingPublicKey(none)).rejects.toThrow('Invalid call');
});

test('of the relays of an account, the first four that the node can use are taken', () => {
  const relays = pickControlRelays([
    'wss://Relay.Example.org',
    'ws://a.example.org',
    'wss://relay.example.org/',
    'wss://192.0.2.1',
    'wss://[2001:db8::1]/',
    'wss://nodots/',
    'wss://b.example.org:443/x',
    'wss://c.example.org:8443/',
    'wss://d.example.org/?a=1',
    'wss://bücher.example/',
    'wss://e.example.org/',
  ]);
  // The first and third addresses become one once the host is in lower case, and the default port
  // 443 is dropped while 8443 stays. The address at e.example.org is usable too, but it would be
  // the fifth.
  expect(relays).toEqual([
    'wss://relay.example.org/',
    'wss://b.example.org/x',
    'wss://c.example.org:8443/',
    'wss://xn--bcher-kva.example/',
  ]);
  expect(controlRelayList(relays)).toEqual(relays);
  // No relay at all, one more than four, and two spellings that normalise to the same address.
  // Unlike the picking above, this list throws instead of leaving entries out.
  for (const wrong of [[], [...relays, 'wss://e.example.org/'], ['wss://a.example', 'wss://a.example/']]) {
    expect(() => controlRelayList(wrong)).toThrow('Invalid call relay settings.');
  }
});
