import { expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createAuthOnlySigner } from '../../../obrin-login/src/auth-only-signer.ts';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { fakeExtension, NSEC_1, PUBKEY_1, PUBKEY_2, SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import type { LoginDialog } from '../../../obrin-login/src/login-types.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { guestBefore, participantKey } from '../records/participant-key.ts';
import { personName, savePersonName } from '../records/person-name.ts';
import { byExtension, copyOf, pasted, startAccount } from './account-fixture.ts';

const start = (device?: KeyValueStore, host?: { nostr?: unknown }) => startAccount(createFakeClock(), device, host);
const SECRET_2 = SECRET_1.replace('1', '2');

test('after a restart the person of a pasted key is remembered, the key is not', async () => {
  const first = start();
  await first.signIn(pasted(NSEC_1));
  expect(first.account.current?.pubkey).toBe(PUBKEY_1);

  const second = start(first.device);
  await second.bringBack().first;
  expect([second.account.current, second.account.remembered]).toEqual([null, { pubkey: PUBKEY_1, method: 'nsec' }]);
  expect(second.device.keys().map((key) => second.device.get(key))).not.toContain(NSEC_1);

  await second.signIn(pasted(SECRET_2));
  expect(second.said).toEqual([
    expect.stringMatching(/^Signed in as npub1ccz8l…mnyd\. Last time this was npub10xlxv…ge6d\./),
  ]);
});

test('an extension signs in by itself at the next start, also when it comes late, until the person signs out', async () => {
  const first = start(undefined, { nostr: fakeExtension() });
  await first.signIn(byExtension);

  const second = start(first.device);
  const restored = second.bringBack().first;
  await second.clock.pass(500);
  second.host.nostr = fakeExtension();
  await second.clock.pass(100);
  await restored;
  expect(second.account.current).toMatchObject({ pubkey: PUBKEY_1, method: 'nip07' });

  await second.signOut();
  expect([second.account.current, second.account.remembered]).toEqual([null, null]);
  expect(second.device.keys().filter((key) => key.startsWith('obrin:'))).toEqual([]);
});

test('an account that comes back is not taken for a guest who was here since another one had signed in', async () => {
  const { records, signIn, signOut } = start();
  const own = records.current();
  for (const key of [NSEC_1, SECRET_2]) await signIn(pasted(key));
  await signOut();
  const guest = publicKeyOf(participantKey(own, null, 0));
  savePersonName(own, null, 'Gus');
  await signIn(pasted(NSEC_1));
  expect([PUBKEY_1, ''].map((person) => guestBefore(own, 'room', person))).toEqual([null, guest]);
});

test('a person who signs out stays signed out, though their signer is away and the program ends at that moment', async () => {
  const host = { nostr: fakeExtension() };
  const { device, signIn } = start(undefined, host);
  await signIn(byExtension);
  const page = start(device);
  page.device.set('quendle.own-credential.room', '{}');
  // rooms say goodbye for as long as a bad line takes
  page.account.life.onClose(() => new Promise(() => {}));
  void page.signOut();
  await page.clock.pass(0);

  const next = start(copyOf(page.device), host);
  expect(next.device.keys().filter((key) => key.startsWith('obrin:'))).toEqual([]);
  await next.bringBack().first;
  expect([next.account.current, next.account.remembered]).toEqual([null, null]);
  expect(next.device.get('quendle.own-credential.room')).toBeNull();
  participantKey(next.records.current(), null, 0);
  savePersonName(next.records.current(), null, 'Gus');
  expect(guestBefore(next.records.current(), 'room', PUBKEY_1), 'the next guest is another person').toBeNull();
});

test('a full storage keeps no signer of a person who signs out, and a full disk says that they come back', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const host = { nostr: fakeExtension() };
  const { device, said, signIn, signOut, fillDisk } = start(undefined, host);
  await signIn(byExtension);
  vi.spyOn(device, 'set').mockImplementation(() => {
    throw new DOMException('There is no space.', 'QuotaExceededError');
  });
  fillDisk();
  await signOut();
  expect(device.keys().filter((key) => key.startsWith('obrin:'))).toEqual([]);
  expect(said.at(-1)).toMatch(/^Signed out, but this device has no space left to keep that/);
  log.mockRestore();
});

test('a person can sign out though their boards cannot be read', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const { account, boards, signIn, signOut } = start();
  await signIn(pasted(NSEC_1));
  vi.spyOn(boards, 'question').mockRejectedValue(new Error('The database is damaged.'));
  await signOut();
  expect(account.remembered).toBeNull();
  log.mockRestore();
});

test('people who share a computer are each called as they said, and none of them like the person before', async () => {
  const { account, records, signIn, signOut } = start();
  const acting = () => account.remembered?.pubkey ?? null;
  const name = () => personName(records.current(), acting());
  const says = (text: string) => savePersonName(records.current(), acting(), text);
  says('Shadow');
  await signIn(pasted(NSEC_1));
  expect(name()).toBe('Shadow');
  says('Ben Miller');
  await signOut();
  // said again at the door of another room
  says('Shadow');

  await signIn(pasted(SECRET_2));
  expect(name()).toBeNull();
  says('Eve');
  await signOut();
  expect(name()).toBe('Shadow');
  await signIn(pasted(NSEC_1));
  expect(name()).toBe('Ben Miller');
});

test('a person who comes back is not called like the guest who was there meanwhile', async () => {
  const { records, signIn, signOut } = start();
  await signIn(pasted(NSEC_1));
  await signOut();
  savePersonName(records.current(), null, 'Gus');
  await signIn(pasted(NSEC_1));
  expect(personName(records.current(), PUBKEY_1)).toBeNull();
});

test('a person who was signed in before an update takes their name along when they sign out', async () => {
  const { records, signIn, signOut } = start();
  await signIn(pasted(NSEC_1));
  savePersonName(records.current(), null, 'Ben Miller');
  const names = () => [PUBKEY_1, null, PUBKEY_2].map((person) => personName(records.current(), person));
  expect(names()[0]).toBe('Ben Miller');
  await signOut();
  expect(names()).toEqual(['Ben Miller', null, null]);
});

test('signing out in one window leaves the sign-in of another window alone', async () => {
  const anns = start(undefined, { nostr: fakeExtension() });
  await anns.signIn(byExtension);
  const host = { nostr: fakeExtension(SECRET_2) };
  await start(anns.device, host).signIn(byExtension);
  await anns.signOut();

  const next = start(anns.device, host);
  await next.bringBack().first;
  expect(next.account.current?.pubkey).toBe(PUBKEY_2);
});

test('a signer that can only say who the person is does not cost them the saved sign-in', async () => {
  const host = { nostr: fakeExtension() };
  const first = start(undefined, host);
  await first.signIn(byExtension);
  const identityOnly: LoginDialog = async (ways) => {
    const session = await ways.withPastedKey(SECRET_2, '');
    return { ...session, method: 'redirect', signer: createAuthOnlySigner(session.pubkey) };
  };
  await expect(first.signIn(identityOnly)).rejects.toThrow('a signing connection was not established');
  expect(first.account.current?.pubkey).toBe(PUBKEY_1);

  const second = start(first.device, host);
  await second.bringBack().first;
  expect(second.account.current?.pubkey).toBe(PUBKEY_1);
});

test('a person who pasted another key last does not come back as the person of the saved sign-in', async () => {
  const host = { nostr: fakeExtension() };
  const { device, signIn } = start(undefined, host);
  await signIn(byExtension);
  await signIn(pasted(SECRET_2));

  const page = start(device, host);
  await page.bringBack().first;
  expect([page.account.current, page.account.remembered?.pubkey]).toEqual([null, PUBKEY_2]);
});

test('a person who signs in while the saved sign-in is being restored keeps the account of their choice', async () => {
  const host = { nostr: fakeExtension() };
  const { device, signIn } = start(undefined, host);
  await signIn(byExtension);

  const page = start(device);
  const restored = page.bringBack().first;
  await page.signIn(pasted(SECRET_2));
  page.host.nostr = host.nostr;
  await page.clock.pass(100);
  await restored;
  expect(page.account.current?.pubkey).toBe(PUBKEY_2);
});

test('a member who is in a room under another key stays there: the signer comes back after the room has closed', async () => {
  const host = { nostr: fakeExtension() };
  const { device, signIn } = start(undefined, host);
  await signIn(byExtension);

  const page = start(device, host);
  page.enterRoom();
  await page.bringBack().first;
  await page.clock.pass(5000);
  expect(page.account.current).toBeNull();
  await page.leaveRoom();
  await page.clock.pass(10_000);
  await expect.poll(() => page.account.current?.pubkey).toBe(PUBKEY_1);
});

test('nothing changes while something must be done first, and one question is asked at a time', async () => {
  const page = start();
  let recording: string | null = 'Save your recording';
  page.account.beforeEnd(() => recording);
  page.enterRoom();
  await expect(page.signIn(pasted(NSEC_1))).rejects.toThrow('Save your recording before changing your Nostr account.');
  await expect(page.signOut()).rejects.toThrow('Save your recording before signing out.');
  expect([page.asked, page.happened]).toEqual([[], []]);

  await page.leaveRoom();
  recording = null;
  const signer = createLocalSignerFromNsec(SECRET_1);
  const close = vi.spyOn(signer, 'close');
  const opensRoom: LoginDialog = async (ways) => {
    expect(await page.signIn(pasted(NSEC_1))).toBeNull();
    recording = 'Save your recording';
    return { ...(await ways.withPastedKey(NSEC_1, '')), signer };
  };
  await expect(page.signIn(opensRoom)).rejects.toThrow('Save your recording');
  expect(close).toHaveBeenCalled();
  expect([page.account.current, page.account.busy]).toEqual([null, false]);
});

test('a member who signs in or out in a room is asked whether it may close, and comes back, also after giving up', async () => {
  const page = start();
  const closes = ['closed', 'opened again'];
  page.enterRoom();
  page.answer(false);
  expect(await page.signIn(pasted(NSEC_1))).toBeNull();
  expect(page.happened).toEqual([]);
  page.answer(true);
  expect(await page.signIn(async () => null)).toBeNull();
  expect(page.happened).toEqual(closes);
  page.enterRoom();
  expect((await page.signIn(pasted(NSEC_1)))?.pubkey).toBe(PUBKEY_1);
  expect(page.happened).toEqual([...closes, ...closes]);

  page.enterRoom();
  page.answer(false);
  await page.signOut();
  expect(page.account.current?.pubkey).toBe(PUBKEY_1);
  page.answer(true);
  await page.signOut();
  expect([page.account.current, page.happened.length]).toEqual([null, 5]);
  const [toSignIn, toSignOut] = ['Close the room and sign in?', 'Close the room and sign out?'];
  expect(page.asked).toEqual([toSignIn, toSignIn, toSignIn, toSignOut, toSignOut]);
});
