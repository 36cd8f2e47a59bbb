import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { APART, fakeExtension } from '../../../obrin-login/src/login-fixture.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { personName, savePersonName } from '../records/person-name.ts';
import { createDeviceStore, createPersonStore } from '../records/stores.ts';
import { byExtension, lock, startAccount } from './account-fixture.ts';
import { type ActingPersonNeeds, createActingPerson } from './acting-person.ts';
import { createAccountNetwork } from './network/account-network.ts';
import { createOwnRecords } from './own-records.ts';
import type { AccountProfile } from './profile/account-profile.ts';
import { createAccountMemory } from './remembered-account.ts';

const none = () => {};
type Opened = { readonly ownRelays: ActingPersonNeeds['ownRelays']; readonly search: string };

/** A window of the program, for whoever acts in it. */
function openWindow(device = createMemoryStore(), { ownRelays = () => [], search = '' }: Partial<Opened> = {}) {
  const menu = document.body.appendChild(document.createElement('div'));
  const location = { origin: APART.origin, pathname: '/', search, hash: '', reload: vi.fn() };
  const history = { replaceState: vi.fn() };
  const window = Object.assign(new EventTarget(), { location, history, document }) as unknown as Window;
  const people = createActingPerson({
    clock: createFakeClock(),
    lock,
    window,
    menu,
    tab: createMemoryStore(),
    wouldLose: () => false,
    openSocket: APART.openSocket,
    random: APART.random,
    leftElsewhere: async () => null,
    signerApp: undefined,
    ownRelays,
    publicRelay: 'wss://public.example',
    storage: device,
    largeRecords: { forgetAccount: async () => {} },
    roomAtDoor: () => null,
    rooms: { areOpen: false, isOnCall: false, leave: async () => none },
    approval: { ask: none, allow: none },
    dialogs: { confirmAction: async () => true, chooseAction: async () => 'confirm' },
    showStatus: none,
    network: createAccountNetwork({ store: createDeviceStore(device), load: fetch }),
    openAccount: none,
    openSettings: none,
    pictures: { at: () => null, stop() {} },
    followProfile: (): AccountProfile => ({
      of: () => null,
      forRoom: async () => null,
      keep: none,
      choosePhoto: none,
      hasChosenPhoto: () => false,
      askAgain: none,
      startAnew: none,
    }),
  });
  return { menu, window, location, history, people };
}

const signInDialog = () => document.querySelector<HTMLDialogElement>('#obrin-login-dialog');

afterEach(async () => {
  signInDialog()?.close();
  await expect.poll(signInDialog).toBeNull();
});

test('the link for a signer begins with the relay that the person has put first by then', async () => {
  let own = ['wss://old.example/'];
  const ownRelays = () => own.map((url) => ({ url, read: true, write: true }));
  const { people } = openWindow(undefined, { ownRelays });
  own = ['wss://mine.example/', 'wss://other.example/'];
  void people.current.signIn();
  const way = () => document.querySelector<HTMLElement>('[data-choice=nostrconnect]');
  await expect.poll(way).toBeTruthy();
  way()?.click();
  const link = () => document.querySelector<HTMLInputElement>('#obrin-login-nc-uri')?.value ?? '';
  await expect.poll(link).toMatch(/^nostrconnect:/);
  expect(new URL(link()).searchParams.getAll('relay')).toEqual([own[0], 'wss://public.example/', own[1]]);
});

test('an address that asks for a sign-in asks once', async () => {
  const { history } = openWindow(undefined, { search: '?signin=nostr&more=1' });
  expect(history.replaceState).toHaveBeenCalledWith(null, '', '/?more=1');
  await expect.poll(() => signInDialog()?.querySelector('h2')?.textContent).toBe('Sign in to Quendle');
});

test('a persona goes by its name from the start, also while its signer is away', async () => {
  const device = createMemoryStore();
  await startAccount(createFakeClock(), device, { nostr: fakeExtension() }).add(byExtension, 'Work');
  const { menu } = openWindow(device);
  await expect.poll(() => menu.querySelector('.account-button')?.ariaLabel).toBe('Account of Work, not connected');
});

test('a person who gets a list of rooms of their own in one window has it in the other windows, too', () => {
  const device = createMemoryStore();
  const pubkey = 'ab'.repeat(32);
  createAccountMemory(createDeviceStore(device), createMemoryStore()).write({ pubkey, method: 'nip07' }, true);
  const { people, window } = openWindow(device);
  const changed = vi.fn();
  people.onChange(changed);
  const before = people.current;
  savePersonName(before.records, pubkey, 'Ann');

  createOwnRecords(device, people.account).makePersonal();
  window.dispatchEvent(new StorageEvent('storage', { key: 'quendle.personas.v1' }));
  expect(changed.mock.calls).toEqual([[people.current, before]]);
  expect(people.current.name()).toBe('Ann');
  people.current.rename('Ann at work');
  expect(personName(createPersonStore(device, pubkey), pubkey)).toBe('Ann at work');
});

test('a person who signs out in one window is signed out in the others, where the next person may be by then', async () => {
  const device = createMemoryStore();
  const remember = (byte: string) =>
    createAccountMemory(createDeviceStore(device), createMemoryStore()).write(
      { pubkey: byte.repeat(32), method: 'nip07' },
      true,
    );
  remember('cd');
  const others = openWindow(device);
  remember('ab');
  const [one, two] = [openWindow(device), openWindow(device)];
  one.people.actions.signOut();
  await expect.poll(() => two.location.reload.mock.calls.length).toBe(1);
  expect(two.people.current.pubkey, 'the page may stay, for unsent words').toBeNull();
  expect([one, others].map(({ location }) => location.reload.mock.calls.length)).toEqual([0, 0]);
});
