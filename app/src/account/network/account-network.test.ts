import { expect, test, vi } from 'vitest';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { createAccountNetwork, NETWORK_RECORD } from './account-network.ts';

const load = async () => new Response('answer');
const openView = () => {
  const view = {
    closed: false,
    close() {
      view.closed = true;
    },
  };
  return view as unknown as PoolView & { closed: boolean };
};

test('what cannot be read as a choice keeps the account private', () => {
  const revision = '0f9cb1de-5ad1-4f6e-8a5e-2f4a4ad4b0a1';
  const cases: [kept: string | null, mode: string][] = [
    [null, 'nostr'],
    ['nostr', 'nostr'],
    ['private-invitations', 'private-invitations'],
    [JSON.stringify({ v: 1, mode: 'nostr', revision }), 'nostr'],
    [JSON.stringify({ v: 1, mode: 'nostr', revision: 'x' }), 'private-invitations'],
    [JSON.stringify({ v: 2, mode: 'nostr', revision }), 'private-invitations'],
    ['', 'private-invitations'],
  ];
  for (const [kept, mode] of cases) {
    const store = deviceInMemory(kept === null ? [] : [[NETWORK_RECORD, kept]]);
    expect(createAccountNetwork({ store, load }).mode, `${kept}`).toBe(mode);
  }
  const broken: DeviceStore = {
    ...deviceInMemory(),
    get: () => {
      throw new Error('no storage');
    },
  };
  expect(createAccountNetwork({ store: broken, load }).nostr).toBe(false);
});

test('a choice, also of another window, ends everything public that was begun before', async () => {
  const store = deviceInMemory();
  const [here, there] = [createAccountNetwork({ store, load }), createAccountNetwork({ store, load })];
  const listener = vi.fn();
  here.listen(listener);
  const wasAllowed = here.current();
  const view = here.publicTransport(openView);
  const answer = here.fetch('https://example.org/');
  expect(wasAllowed()).toBe(true);

  there.choose('private-invitations');
  expect(wasAllowed()).toBe(false);
  await expect(answer).rejects.toThrow('uses public Nostr relays');
  expect([view.closed, here.generation, listener.mock.calls.length]).toEqual([true, 1, 1]);
  expect(() => here.publicTransport(openView)).toThrow('choose Enable Nostr');

  there.choose('nostr');
  expect(here.current()()).toBe(true);
  expect(wasAllowed()).toBe(false);
});

test('a choice that cannot be saved leaves this window private', () => {
  expectWarning('The account network choice could not be saved');
  const kept = deviceInMemory();
  const store = { ...kept, set: vi.fn(kept.set) };
  const network = createAccountNetwork({ store, load });
  store.set.mockImplementationOnce(() => {
    throw new Error('full');
  });
  expect(() => network.choose('nostr')).toThrow('Private mode remains held');
  expect([network.mode, network.persisted]).toEqual(['private-invitations', false]);
  network.choose('nostr');
  expect([network.mode, network.persisted]).toEqual(['nostr', true]);
});
