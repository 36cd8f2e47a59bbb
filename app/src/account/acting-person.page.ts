import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { APART, fakeExtension } from '../../../obrin-login/src/login-fixture.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createDeviceStore, createPersonStore } from '../records/stores.ts';
import { byExtension, lock, startAccount } from './account-fixture.ts';
import { createActingPerson } from './acting-person.ts';
import { guestName, saveGuestName } from './guest-name.ts';
import { createAccountNetwork } from './network/account-network.ts';
import { createOwnRecords } from './own-records.ts';
import type { AccountProfile } from './profile/account-profile.ts';
import { createAccountMemory } from './remembered-account.ts';

const none = () => {};

/** A window of the program, for whoever acts in it. */
function openWindow(device = createMemoryStore(), tab = createMemoryStore()) {
  const menu = document.body.appendChild(document.createElement('div'));
  const location = { origin: APART.origin, pathname: '/' };
  const window = Object.assign(new EventTarget(), { location, document }) as unknown as Window;
  const people = createActingPerson({
    ...{ clock: createFakeClock(), lock, window, menu, tab },
    ...{ relayUrls: APART.relayUrls, openSocket: APART.openSocket, random: APART.random },
    storage: device,
    roomAtDoor: () => null,
    leaveRoom: async () => {},
    approval: { ask: none, allow: none },
    showStatus: none,
    network: createAccountNetwork({ store: createDeviceStore(device), load: fetch }),
    openAccount: none,
    openSettings: none,
    followProfile: (): AccountProfile => ({ of: () => null, askAgain: none, startAnew: none }),
  });
  return { menu, window, people };
}

test('a persona goes by its name from the start, also while its signer is away', async () => {
  const device = createMemoryStore();
  await startAccount(createFakeClock(), device, { nostr: fakeExtension() }).add(byExtension, 'Work');
  const { menu } = openWindow(device);
  await expect.poll(() => menu.querySelector('.account-button')?.ariaLabel).toBe('Account of Work, not connected');
});

test('whoever gets their own rooms in one window has them in the others, too', () => {
  const device = createMemoryStore();
  const pubkey = 'ab'.repeat(32);
  createAccountMemory(createDeviceStore(device), createMemoryStore()).write({ pubkey, method: 'nip07' });
  const { people, window } = openWindow(device);
  const changed = vi.fn();
  people.onChange(changed);
  const before = people.current;
  saveGuestName(before.records, 'Ann');

  createOwnRecords(device, people.account).makePersonal();
  window.dispatchEvent(new StorageEvent('storage', { key: 'quendle.personas.v1' }));
  expect(changed.mock.calls).toEqual([[people.current, before]]);
  expect(people.current.name()).toBe('Ann');
  people.current.rename('Ann at work');
  expect(guestName(createPersonStore(device, pubkey))).toBe('Ann at work');
});
