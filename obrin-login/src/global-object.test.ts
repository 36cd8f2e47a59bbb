/*
 * Tests the `Obrin` object as a foreign script meets it, with a fake extension, clock and memory
 * storage in place of the real ones. `publish` puts the operations on a host, and each test then
 * calls them through that host's object. The dialog passed in stands for the person: it picks a
 * way to sign in or gives null for giving up. Together the tests cover storage, restoring, status
 * reports, effect boundaries and the flags that vouch for the operations.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import type { CallerSession, CallerSigner } from './caller-signer.ts';
import { publishObrin } from './global-object.ts';
import { APART, fakeExtension, PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import type { LoginDialog } from './login-types.ts';

/**
 * Types just the operations called below. Options are plain objects, so a test can pass incomplete
 * or wrong ones.
 */
type Published = Record<string, unknown> & {
  createNip07Signer(): Promise<CallerSigner>;
  createSessionFromSigner(signer: CallerSigner, options: object): Promise<CallerSession>;
  login(options: object): Promise<unknown>;
  restoreSession(options?: object): Promise<CallerSession | null>;
  waitForAuthResponse(wait: object): Promise<unknown>;
};

/**
 * Gives back `host.Obrin` as it is after publishing. A test that changes the extension later
 * passes its own host and keeps hold of it.
 */
function publish(dialog: LoginDialog, host = hostWith(fakeExtension())) {
  const page = { ...APART, appName: 'Quendle', storage: createMemoryStore(), clock: createFakeClock(), dialog };
  publishObrin({ ...page, host: host as never });
  return host.Obrin;
}

/**
 * An `Obrin` with a field of its own is already there, so every publish in these tests has
 * something to preserve.
 */
const hostWith = (nostr: unknown) => ({ nostr, Obrin: { theirs: 1 } as unknown as Published });

test('scripts that are no part of the page sign people in, into a storage of their own', async () => {
  // This dialog shows nothing and goes straight to the extension.
  const obrin = publish((ways) => ways.withExtension(new AbortController().signal));
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  // 64 hex letters in upper case; the proof's tag must carry them in lower case.
  const challenge = 'AB'.repeat(32);
  const session = await obrin.login({ appName: 'Theirs', storage, challenge });
  const tags = expect.arrayContaining([
    ['challenge', challenge.toLowerCase()],
    ['app', 'Theirs'],
  ]);
  expect(session).toMatchObject({ pubkey: PUBKEY_1, authEvent: { tags } });
  expect(await obrin.restoreSession({ storage })).toMatchObject({ pubkey: PUBKEY_1, method: 'nip07' });
  // Without a storage the page's own one is read. It stays empty, because the login wrote to the
  // caller's.
  expect(await obrin.restoreSession()).toBeNull();
});

test('a script learns who the person is while their extension is away, and gets no session for another key', async () => {
  const host = hostWith(fakeExtension());
  const obrin = publish((ways) => ways.withExtension(new AbortController().signal), host);
  await obrin.login({ appName: 'Theirs' });

  // With the extension gone, the kept proof still tells whose session it was, but the signer that
  // comes with it refuses to sign anything new.
  host.nostr = undefined;
  const session = await obrin.restoreSession();
  expect(session).toMatchObject({ pubkey: PUBKEY_1, method: 'redirect', signer: { authEvent: { pubkey: PUBKEY_1 } } });
  await expect(session?.signer.signEvent({ kind: 1, content: '' })).rejects.toThrow('signer-auth-only');

  host.nostr = fakeExtension();
  expect(await obrin.restoreSession()).toMatchObject({ method: 'nip07' });
  // `replace` with a string changes only the first '1', which is enough for a different key. The
  // session kept for the first key must not pass to it.
  host.nostr = fakeExtension(SECRET_1.replace('1', '2'));
  expect(await obrin.restoreSession()).toBeNull();
});

test('a script hears how a pairing goes, and why a wait for an approval cannot begin', async () => {
  const left = new AbortController();
  // Aborts at the first status, so the pairing ends by itself without a remote signer. The caller
  // should see the link first and the abort last.
  const screen = { signal: left.signal, showLink() {}, showApproval() {}, onStatus: () => left.abort() };
  const obrin = publish(async (ways) => {
    await expect(ways.pairSigner(screen)).rejects.toThrow('nostrconnect-aborted');
    return null;
  });
  const onNostrConnectStatus = vi.fn();
  await obrin.login({ appName: 'Theirs', onNostrConnectStatus });
  const statuses = onNostrConnectStatus.mock.calls.map(([status]) => status);
  expect(statuses[0]).toMatchObject({ type: 'uri-created', uri: expect.stringMatching(/^nostrconnect:/) });
  expect(statuses.at(-1)).toMatchObject({ type: 'error', phase: 'abort', relays: APART.relayUrls });

  // Has no `sessionPrivKey`, and the wait must reject for that with a code the script can tell
  // apart.
  const wait = { requestId: 'ab'.repeat(32), relayUrl: 'wss://r.example' };
  await expect(obrin.waitForAuthResponse(wait)).rejects.toMatchObject({ code: 'invalid-session-privkey' });
});

test('their signers take the boundary right after the event', async () => {
  const obrin = publish(async () => null);
  const signer = await obrin.createNip07Signer();
  let uses = 0;
  // Counts its uses, to show that one signature passes through the boundary exactly once.
  const boundary = {
    start<T>(run: () => Promise<T>) {
      uses++;
      return run();
    },
  };
  expect(await signer.signEvent({ kind: 1, content: 'x', created_at: 0 }, boundary)).toMatchObject({ created_at: 0 });
  expect(uses).toBe(1);
  // The session carries the very object the caller passed in, not a wrapper around it.
  expect((await obrin.createSessionFromSigner(signer, { appName: 'Theirs', boundary })).signer).toBe(signer);

  const { pubkey, method, capabilities, signEvent, close } = signer;
  const replaced = { pubkey, method, capabilities, signEvent, close, providerEffectBoundary: 1 as const };
  const replacing = {
    start<T>(run: () => Promise<T>) {
      // The new function does the same as the old one. Being another function is enough for the
      // guarded session to fail.
      replaced.signEvent = async (...asked) => signEvent(...asked);
      return run();
    },
  };
  const session = obrin.createSessionFromSigner(replaced, { appName: 'Theirs', boundary: replacing });
  await expect(session).rejects.toThrow('login-signer-changed');
});

test('a storage that must keep the sign-in refuses what is never kept, before anybody is asked', async () => {
  const dialog = vi.fn<LoginDialog>(async () => null);
  const obrin = publish(dialog);
  // Empty functions will do: the refusals come before anything is stored, and the login at the end
  // is given up by the dialog.
  const operations = { getItem() {}, getItems() {}, setItems() {}, compareAndSetItem() {} };
  const storage = { required: true, ...operations };
  // In turn: a storage without the atomic operations, a preferred method whose key lives in memory
  // only, and a caller who wants nothing kept.
  for (const [options, failure] of [
    [{ storage: { required: true } }, 'required-storage-atomic-session-unavailable'],
    [{ storage, preferredMethod: 'nsec' }, 'required-storage-nsec-is-memory-only'],
    [{ storage, persist: false }, 'required-storage-session-persistence-required'],
  ] as const) {
    await expect(obrin.login({ appName: 'Theirs', ...options })).rejects.toThrow(failure);
  }
  expect(dialog).not.toHaveBeenCalled();
  // Where 'nsec' is only one of several methods the login goes on, and the dialog is just not
  // offered it.
  await obrin.login({ appName: 'Theirs', storage, methods: ['nip07', 'nsec'] });
  expect(dialog.mock.calls[0]?.[0].methods).toEqual(['nip07']);
});

test('what the operations promise is said only while they are the sign-in’s own', () => {
  const obrin = publish(async () => null);
  const flags = () => [obrin.HEADLESS_PROVIDER_EFFECT_BOUNDARY, obrin.HEADLESS_NIP07_DISCOVERY_BOUNDARY, obrin.theirs];
  expect(flags()).toEqual([1, 1, 1]);
  // One replaced operation withdraws the flag that lists it and leaves the other flag alone.
  obrin.createNip07Signer = () => Promise.reject(new Error('replaced'));
  // Writing the flag back must have no effect, and must not throw either.
  obrin.HEADLESS_PROVIDER_EFFECT_BOUNDARY = 1;
  expect(flags()).toEqual([undefined, 1, 1]);
});
