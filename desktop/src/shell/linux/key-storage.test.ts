/*
 * Tests key storage against a private message bus on which a small imitation of the system's
 * keyring answers. The storage reaches that bus through the stubbed environment variable, while
 * `service` is the keyring's own connection. Each new storage plays another run of the program, so
 * what they share has to come from the keyring. Tests steer the keyring by changing the object
 * that `openKeyring` returns.
 */
import { createCipheriv, createDecipheriv, getDiffieHellman, hkdfSync, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startMessageBus } from '../../../../testing/message-bus.ts';
import { createKeyStorage } from './key-storage.ts';

let daemon: Awaited<ReturnType<typeof startMessageBus>>;
let service: MessageBus;
beforeEach(async () => {
  daemon = await startMessageBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', daemon.address);
  service = sessionBus({ busAddress: daemon.address });
  await once(service, 'connect');
});
afterEach(async () => {
  vi.unstubAllEnvs();
  service.disconnect();
  await daemon.close();
});

type Secret = [session: string, vector: Buffer, value: Buffer, type: string];

/** A keyring with room for one secret, which it keeps between the program's runs. */
async function openKeyring() {
  // The replies read this object at each call, so a change by a test counts from the next call on.
  const keyring = { locked: false, dismissed: false, secret: '' };
  let session = new Uint8Array();
  // Each reply gives the signature first and then the values of the body, which the handler below
  // takes apart.
  const replies: Record<string, (...body: never[]) => [signature: string, ...body: unknown[]]> = {
    OpenSession(_form: string, theirs: Variant<Buffer>) {
      const ours = getDiffieHellman('modp2');
      const key = ours.generateKeys();
      // Both sides derive the same 16 bytes, the key length of AES-128, from the Diffie-Hellman
      // secret. The key pair must exist before the secret can be computed.
      session = new Uint8Array(hkdfSync('sha256', ours.computeSecret(theirs.value), '', '', 16));
      return ['vo', new Variant('ay', key), '/session'];
    },
    SearchItems() {
      const found = keyring.secret ? ['/item'] : [];
      // The first list holds unlocked items, the second locked ones.
      return keyring.locked ? ['aoao', [], found] : ['aoao', found, []];
    },
    ReadAlias: () => ['o', '/collection'],
    // The path `/` says that no prompt is needed; a locked keyring unlocks nothing yet and names a
    // prompt instead.
    Unlock: (paths: string[]) => (keyring.locked ? ['aoo', [], '/prompt'] : ['aoo', paths, '/']),
    Prompt() {
      // A dismissed prompt leaves the keyring locked, an accepted one opens it.
      keyring.locked = keyring.dismissed;
      const result = [keyring.dismissed, new Variant('ao', [])];
      // This signal leaves before the reply to `Prompt` itself, so a client must already be
      // listening when it makes the call.
      service.send(Message.newSignal('/prompt', 'org.freedesktop.Secret.Prompt', 'Completed', 'bv', result));
      return [''];
    },
    CreateItem(_properties: unknown, [, vector, value]: Secret) {
      const decipher = createDecipheriv('aes-128-cbc', session, vector);
      // Kept in plain form, because the next session has another key and `GetSecrets` encrypts
      // anew for it.
      keyring.secret = decipher.update(value, undefined, 'utf8') + decipher.final('utf8');
      return ['oo', '/item', '/'];
    },
    GetSecrets() {
      const vector = randomBytes(16);
      const cipher = createCipheriv('aes-128-cbc', session, vector);
      const value = Buffer.concat([cipher.update(keyring.secret), cipher.final()]);
      return ['a{o(oayays)}', { '/item': ['/session', vector, value, 'text/plain'] }];
    },
  };
  service.addMethodHandler((message) => {
    const reply = message.path !== '/' && replies[message.member];
    if (!reply) return false;
    const [signature, ...body] = reply(...(message.body as never[]));
    service.send(Message.newMethodReturn(message, signature, body));
    return true;
  });
  // Only after the handler is in place, so whoever finds the name also gets answers.
  await service.requestName('org.freedesktop.secrets');
  return keyring;
}

test('a run of the program can read what the one before has sealed, and refuses changed or foreign bytes', async () => {
  await openKeyring();
  const text = 'a relay’s keys \0 and more';
  const keys = createKeyStorage();
  const [sealed, other] = await Promise.all([keys.seal(text), keys.seal(text)]);
  expect(other).not.toEqual(sealed);
  const next = createKeyStorage();
  expect(await next.available()).toBe(true);
  expect(await next.unseal(sealed)).toBe(text);
  // Flips the lowest bit of one byte at a time, near the start, further in and at the very end;
  // every such change must be noticed.
  for (const at of [0, 1, 20, sealed.length - 1]) {
    const changed = sealed.map((byte, place) => (place === at ? byte ^ 1 : byte));
    await expect(next.unseal(changed)).rejects.toThrow();
  }
  await expect(next.unseal(sealed.slice(0, 20))).rejects.toThrow();
  await expect(next.unseal(new Uint8Array())).rejects.toThrow();
});

test('programs that use the keyring for the first time together get one key', async () => {
  await openKeyring();
  const [first, second] = [createKeyStorage(), createKeyStorage()];
  const sealed = await Promise.all([first.seal('one'), second.seal('two')]);
  const next = createKeyStorage();
  // One new storage opens both, which fails if each had kept a key of its own. `map` calls
  // `unseal` detached from its object, so it must work without `this`.
  expect(await Promise.all(sealed.map(next.unseal))).toEqual(['one', 'two']);
});

test('a locked keyring is opened by the person, who may also refuse', async () => {
  const keyring = await openKeyring();
  const sealed = await createKeyStorage().seal('secret');
  Object.assign(keyring, { locked: true, dismissed: true });
  const keys = createKeyStorage();
  expect(await keys.available()).toBe(false);
  await expect(keys.unseal(sealed)).rejects.toThrow('The keyring stays locked');
  // The same storage asks again: an earlier refusal must not stick.
  keyring.dismissed = false;
  expect(await keys.unseal(sealed)).toBe('secret');
});

test.each([
  ['keyring', () => {}],
  ['session bus', () => vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')],
])('without a %s nothing is sealed', async (_, remove) => {
  remove();
  const keys = createKeyStorage();
  expect(await keys.available()).toBe(false);
  await expect(keys.seal('secret')).rejects.toThrow();
});
