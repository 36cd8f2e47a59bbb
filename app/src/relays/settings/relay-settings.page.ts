import { afterEach, expect, test } from 'vitest';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import type { RelayScope } from '../relay-choices.ts';
import { RelayConnections } from '../relay-connections.ts';
import { openRelaySettings, type RelaySettingsNeeds } from './relay-settings.tsx';

const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'];
const ROOM = { scope: `room:${'ab'.repeat(32)}`, hints: [] };

afterEach(() => document.body.replaceChildren());

function setUp(needs: Partial<RelaySettingsNeeds> = {}) {
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  const openSocket = () => {
    throw new Error('no network here');
  };
  const relays = new RelayConnections(deviceInMemory(), [A, B], {
    openSocket,
    clock: systemClock,
    random: () => 0,
    isVerifiedBox: (url) => url === B,
  });
  const open = (scope?: RelayScope) =>
    openRelaySettings(
      document,
      {
        relays,
        clock: systemClock,
        room: () => null,
        hasSignerApp: false,
        canIdentify: () => false,
        identify: async () => true,
        ...needs,
      },
      scope,
    );
  const find = <T extends HTMLElement = HTMLButtonElement>(selector: string) => {
    const element = document.querySelector<T>(`#relaySettings ${selector}`);
    if (!element) throw new Error(`no ${selector}`);
    return element;
  };
  const named = (name: string) => find(`[aria-label="${name}"]`);
  return {
    open,
    relays,
    opener,
    find,
    named,
    urls: () => [...document.querySelectorAll('.relay-url')].map((each) => each.textContent),
    rows: () => [...document.querySelectorAll('.relay-health')].map((each) => each.textContent),
    status: () => find('#relaySettingsStatus').textContent,
    add(url: string) {
      find<HTMLInputElement>('#relayUrl').value = url;
      find('#relayAddForm button').click();
    },
  };
}

test('relays are edited on a list that counts once it is applied', () => {
  const { open, relays, add, find, named, urls, rows, status } = setUp();
  open();
  expect(document.activeElement).toBe(find('#relayScope'));
  add('wss://c.example');
  expect(status()).toBe('Relay added to the list. Apply changes to connect.');
  expect(find<HTMLInputElement>('#relayUrl').value).toBe('');
  expect(rows()[2]).toBe('Not applied yet');
  expect(named(`Use signed-in account with ${C}`).title).toBe('Apply this relay first');

  add(C);
  expect(status()).toBe('that relay is already in the list');
  expect(find<HTMLInputElement>('#relayUrl').value).toBe(C);
  expect(relays.choices.personal('default')).toHaveLength(2);

  const access = find<HTMLSelectElement>(`[aria-label="Access for ${C}"]`);
  access.value = 'read';
  access.dispatchEvent(new Event('change', { bubbles: true }));
  named(`Remove ${A}`).click();
  expect(urls()).toEqual([B, C]);
  expect(document.activeElement).toBe(named(`Remove ${B}`));
  find('#relaySave').click();
  expect(status()).toBe('Saved on this device. Connections updated.');
  expect(relays.choices.personal('default')).toEqual([
    { url: B, read: true, write: true },
    { url: C, read: true, write: false },
  ]);
  named(`Remove ${B}`).click();
  find('#relaySave').click();
  expect(status()).toMatch(/^Keep at least one readable relay/);
  expect(urls()).toEqual([C]);
});

test('a moved relay takes the focus along, and the ends of the list lead nowhere', () => {
  const { open, named, urls, status } = setUp();
  open();
  expect(named(`Move ${A} up`).disabled).toBe(true);
  expect(named(`Move ${B} down`).disabled).toBe(true);
  named(`Move ${B} up`).click();
  expect(urls()).toEqual([B, A]);
  expect(document.activeElement).toBe(named(`Move ${B} down`));
  expect(status()).toBe('Relay order changed. Apply changes to use it.');
});

test('closing gives the focus back, and what was not applied is gone', () => {
  const { open, opener, find, add, urls } = setUp();
  open();
  add(C);
  find('#relaySettingsClose').click();
  expect(document.activeElement).toBe(opener);
  open();
  expect(urls()).toEqual([A, B]);
});

test('with a room on screen its relays can be chosen apart, and its own cannot be taken away', () => {
  const { open, relays, find, urls } = setUp({ room: () => ROOM });
  relays.choices.setRoomRelays('ab'.repeat(32), { fixed: [C] });
  open('default');
  const scope = find<HTMLSelectElement>('#relayScope');
  expect([...scope.options].map(({ text }) => text)).toEqual(['This room', 'Defaults for new rooms and account sync']);
  expect(scope.value).toBe('default');
  expect(urls()).toEqual([A, B]);
  scope.value = ROOM.scope;
  scope.dispatchEvent(new Event('change', { bubbles: true }));
  expect(urls()).toEqual([C, A, B]);
  expect(document.querySelector(`[aria-label="Remove ${C}"]`)).toBeNull();
});

test('boxes of the circle are marked at once; what a box has proved stays', () => {
  const { open, relays, find, status } = setUp();
  open();
  const box = (url: string) => find<HTMLInputElement>(`[aria-label="${url} is a box of my circle"]`);
  expect([box(B).checked, box(B).disabled]).toEqual([true, true]);
  box(A).click();
  expect(relays.circle.isMarked(A)).toBe(true);
  expect(status()).toMatch(/^Marked as a box of your circle\./);
  box(A).click();
  expect(relays.circle.isMarked(A)).toBe(false);
  expect(status()).toBe('No longer a box of your circle.');
});

test('only an applied list is shared with the room', async () => {
  const shared: (readonly string[])[] = [];
  const run = async (urls: readonly string[]) => {
    shared.push(urls);
    return 'Shared.';
  };
  const { open, find, add, status } = setUp({ room: () => ROOM, share: { available: () => true, run } });
  open();
  add(C);
  find('#relayShare').click();
  expect(status()).toBe('Apply changes first, then share them.');
  find('#relaySave').click();
  find('#relayShare').click();
  await expect.poll(status).toBe('Shared.');
  expect(shared).toEqual([[A, B, C]]);
});

test('a relay may know who the person is until they take that back', async () => {
  const signer = { pubkey: 'cd'.repeat(32), signEvent: () => Promise.reject(new Error('not asked')) };
  const { open, relays, named, status } = setUp({
    canIdentify: () => true,
    async identify(scope, url) {
      relays.grants.set(scope, url, signer);
      return true;
    },
  });
  open();
  named(`Use signed-in account with ${A}`).click();
  await expect.poll(status).toMatch(/^Identity permitted here for this tab/);
  named(`Stop identifying with ${A}`).click();
  await expect.poll(status).toMatch(/^Identity permission withdrawn/);
  expect(relays.health('default')[0]?.authentication).toBe('withdrawn');
});
