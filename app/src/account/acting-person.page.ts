import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { APART, fakeExtension } from '../../../obrin-login/src/login-fixture.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createDeviceStore } from '../records/stores.ts';
import { byExtension, lock, startAccount } from './account-fixture.ts';
import { createActingPerson } from './acting-person.ts';
import { createAccountNetwork } from './network/account-network.ts';
import type { AccountProfile } from './profile/account-profile.ts';

test('a persona goes by its name from the start, also while its signer is away', async () => {
  const clock = createFakeClock();
  const device = createMemoryStore();
  await startAccount(clock, device, { nostr: fakeExtension() }).add(byExtension, 'Work');

  const menu = document.body.appendChild(document.createElement('div'));
  const location = { origin: APART.origin, pathname: '/' };
  const window = Object.assign(new EventTarget(), { location, document }) as unknown as Window;
  const none = () => {};
  createActingPerson({
    ...{ clock, lock, window, menu },
    ...{ relayUrls: APART.relayUrls, openSocket: APART.openSocket, random: APART.random },
    storage: device,
    tab: createMemoryStore(),
    roomAtDoor: () => null,
    leaveRoom: async () => {},
    approval: { ask: none, allow: none },
    showStatus: none,
    openRelays: none,
    network: createAccountNetwork({ store: createDeviceStore(device), load: fetch }),
    openNetwork: none,
    followProfile: (): AccountProfile => ({ of: () => null, askAgain: none, startAnew: none }),
  });
  await expect.poll(() => menu.querySelector('.account-button')?.ariaLabel).toBe('Account of Work, not connected');
});
