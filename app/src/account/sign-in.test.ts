import { expect, test, vi } from 'vitest';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { login } from '../../../obrin-login/src/login.ts';
import {
  fakeExtension,
  memoryStore,
  NSEC_1,
  PUBKEY_1,
  PUBKEY_2,
  SECRET_1,
} from '../../../obrin-login/src/login-fixture.ts';
import type { LoginDialog } from '../../../obrin-login/src/login-types.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createAccountContext } from './account-context.ts';
import { rememberedAccount } from './remembered-account.ts';
import { savedSignerRestore } from './restore-saved-signer.ts';
import { createSignIn, createSignOut } from './sign-in.ts';

const SECRET_2 = SECRET_1.replace('1', '2');
const pasted =
  (key: string): LoginDialog =>
  (ways) =>
    ways.withPastedKey(key, '');
const byExtension: LoginDialog = (ways) => ways.withExtension(new AbortController().signal);

/** One start of the program on a device that keeps its storage. */
function start(store = memoryStore(), host: { nostr?: unknown } = {}) {
  const account = createAccountContext();
  const clock = createFakeClock();
  const said: string[] = [];
  const say = ({ text }: { text: string }) => void said.push(text);
  const signInWith = (dialog: LoginDialog) =>
    createSignIn({
      account,
      store,
      say,
      login: () => login({ appName: 'Quendle', origin: 'https://app.example', storage: store, clock, host, dialog }),
    })();
  const restore = () => savedSignerRestore({ account, store, host, clock });
  return { account, clock, store, host, said, signInWith, restore, signOut: createSignOut({ account, store, say }) };
}

test('after a restart the person of a pasted key is remembered, the key is not', async () => {
  const first = start();
  await first.signInWith(pasted(NSEC_1));
  expect(first.account.current?.pubkey).toBe(PUBKEY_1);

  const second = start(first.store);
  await second.restore();
  expect(second.account.current).toBeNull();
  expect(rememberedAccount(second.store)).toEqual({ pubkey: PUBKEY_1, method: 'nsec' });
  expect(second.store.keys().map((key) => second.store.get(key))).not.toContain(NSEC_1);

  await second.signInWith(pasted(SECRET_2));
  expect(second.said).toEqual(['Signed in as npub1ccz8l…mnyd. Last time this was npub10xlxv…ge6d.']);
});

test('an extension signs in by itself at the next start, also when it comes late, until the person signs out', async () => {
  const first = start(memoryStore(), { nostr: fakeExtension() });
  await first.signInWith(byExtension);

  const second = start(first.store);
  const restored = second.restore();
  await second.clock.pass(500);
  second.host.nostr = fakeExtension();
  await second.clock.pass(100);
  await restored;
  expect(second.account.current).toMatchObject({ pubkey: PUBKEY_1, method: 'nip07' });

  second.store.set('quendle.own-credential.room', '{}');
  await second.signOut();
  expect([second.account.current, second.store.keys()]).toEqual([null, []]);
});

test('whoever signs in by hand while the saved sign-in is being restored keeps the account of their choice', async () => {
  const { store } = start();
  const host = { nostr: fakeExtension() };
  await start(store, host).signInWith(byExtension);

  const page = start(store);
  const restored = page.restore();
  await page.signInWith(pasted(SECRET_2));
  page.host.nostr = host.nostr;
  await page.clock.pass(100);
  await restored;
  expect(page.account.current?.pubkey).toBe(PUBKEY_2);
});

test('nothing changes while something must be done first, and one question is asked at a time', async () => {
  const page = start();
  let room: string | null = 'Leave the room';
  page.account.beforeEnd(() => room);
  await expect(page.signInWith(pasted(NSEC_1))).rejects.toThrow('Leave the room before changing your Nostr account.');
  await expect(page.signOut()).rejects.toThrow('Leave the room before signing out.');

  room = null;
  const signer = createLocalSignerFromNsec(SECRET_1);
  const close = vi.spyOn(signer, 'close');
  const opensRoom: LoginDialog = async (ways) => {
    expect(await page.signInWith(pasted(NSEC_1))).toBeNull();
    room = 'Leave the room';
    return { ...(await ways.withPastedKey(NSEC_1, '')), signer };
  };
  await expect(page.signInWith(opensRoom)).rejects.toThrow('Leave the room');
  expect(close).toHaveBeenCalled();
  expect([page.account.current, page.account.busy]).toEqual([null, false]);
});
