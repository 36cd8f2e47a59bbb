/*
 * Checks how relay choices turn into connections: which relays a scope gets, when sockets are
 * dialled, shared and closed, and what stops once a permission ends. `setUp` gives one storage and
 * a fake clock, over which a test opens one or more windows. Tests of choices compare
 * `configuration`; those of connections read the list of dialled addresses or drive scripted
 * sockets by hand. The sockets of `setUp` never open, so nothing is sent through them.
 */
import { expect, test, vi } from 'vitest';
import { EARLIER_RELAYS } from '../../../lib/config/endpoints.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import type { RelaySocket } from '../../../lib/nostr/relay-client.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { type ScriptedSocket, scriptedSockets } from '../../../testing/scripted-socket.ts';
import { createAccountNetwork } from '../account/network/account-network.ts';
import { deviceInMemory } from '../records/records-fixture.ts';
import { createDeviceStore } from '../records/stores.ts';
import type { RelayHint } from './relay-choices.ts';
import { type PublicNetwork, RelayConnections, type RelayConnectionsNeeds } from './relay-connections.ts';

/**
 * 64 lower-case hex digits, 2 × 32: scopes such as `room:<id>` are matched only at this length.
 */
const ROOM = 'ab'.repeat(32);
const [A, B, C, D] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/', 'wss://d.example/'];
const both = (url: string) => ({ url, read: true, write: true });
const READ_C = { url: C, read: true, write: false };
const WRITE_D = { url: D, read: false, write: true };
const PAIR = EARLIER_RELAYS.pair;
const [RETIRED] = EARLIER_RELAYS.retired;

/** Windows of one browser: each call of `open` is a new one over the same storage. */
function setUp() {
  // Outlives the windows, unlike what a window holds in memory, such as the relays that a room
  // announced.
  const kept = new Map<string, string>();
  let full = false;
  const store = createDeviceStore({
    get: (key) => kept.get(key) ?? null,
    set(key, text) {
      if (full) throw new Error('storage is full');
      kept.set(key, text);
    },
    remove: (key) => void kept.delete(key),
    keys: () => [...kept.keys()],
  });
  const dialled: string[] = [];
  const openSocket = (url: string): RelaySocket => {
    dialled.push(url);
    const nothing = { onopen: null, onmessage: null, onclose: null, onerror: null };
    // Stays at 0, connecting, and fires no event, so `dialled` counts attempts and not
    // connections.
    return { ...nothing, readyState: 0, send: () => {}, close: () => {} };
  };
  const clock = createFakeClock();
  const openWith = (needs: Partial<RelayConnectionsNeeds>) =>
    new RelayConnections(store, [A], { clock, openSocket, random: () => 0.5, ...needs });
  return { open: () => openWith({}), openWith, dialled, clock, fill: () => (full = true) };
}

test('a room speaks over its fixed relays first, then over those of the person', () => {
  const relays = setUp().open();
  expect(relays.configuration('default')).toEqual([both(A)]);
  expect(relays.configuration('lookup:x', [B])).toEqual([both(B)]);
  relays.choices.save('default', [READ_C, WRITE_D]);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [A, B] })).toBe(true);
  // The room has no choice of its own, so the saved defaults follow its fixed relays. Fixed ones
  // are always read and written.
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(A), both(B), READ_C, WRITE_D]);
});

test('a room that was made here stays on the defaults of its first day', () => {
  const relays = setUp().open();
  relays.choices.save('default', [both(B), READ_C]);
  relays.choices.inheritDefaults(`room:${ROOM}`);
  relays.choices.save('default', [D]);
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(B), READ_C]);
  // Hints decide which relays are used, the inherited list how: `C` stays read-only as inherited,
  // `D` is unknown there and gets both, and `B` is not named and drops out.
  expect(relays.configuration(`room:${ROOM}`, [C, D])).toEqual([READ_C, both(D)]);
  expect(() => relays.choices.inheritDefaults('default')).toThrow('No room is selected');
});

test('only a signed relay list replaces another', () => {
  const relays = setUp().open();
  // A refused list leaves nothing behind, so the unsigned `[A]` on the next line still counts as
  // the first.
  expect(relays.choices.setRoomRelays(ROOM, { fixed: ['ws://far.example/'] })).toBe(false);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [A] })).toBe(true);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [B] })).toBe(false);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [B], signed: true })).toBe(true);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [B], signed: true })).toBe(false);
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [A] })).toBe(false);
  expect(relays.choices.roomRelays(ROOM)).toEqual({ c: [B], signed: true });
});

test('two windows do not undo what the other one keeps', () => {
  const { open } = setUp();
  const [first, second] = [open(), open()];
  first.choices.save(`room:${ROOM}`, [B]);
  first.choices.setRoomRelays(ROOM, { fixed: [A], signed: true });
  second.choices.save('default', [C]);
  expect(second.choices.setRoomRelays(ROOM, { fixed: [D] })).toBe(false);
  const later = open();
  // The room's own choice `[B]` comes after the signed `[A]` and keeps the default `[C]` out.
  expect(later.configuration(`room:${ROOM}`)).toEqual([both(A), both(B)]);
  expect(later.configuration('default')).toEqual([both(C)]);
});

test('with full storage a choice is refused, and a room still finds its relays', () => {
  const { open, fill } = setUp();
  const relays = open();
  fill();
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(() => relays.choices.save('default', [B])).toThrow('storage is full');
  expect(relays.configuration('default')).toEqual([both(A)]);
  // Unlike `save`, this catches the failed write, warns once and holds the list in memory, so the
  // room is usable in this window.
  expect(relays.choices.setRoomRelays(ROOM, { fixed: [B] })).toBe(true);
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(B), both(A)]);
  expect(warned).toHaveBeenCalledOnce();
  warned.mockRestore();
});

// All nine relays can be read and written, so only their number is wrong.
test.each([
  ['nine relays', Array.from({ length: 9 }, (_, index) => `wss://r${index}.example`), 'use at most 8 relays'],
  ['nothing to write to', [READ_C], 'Keep at least one readable relay and one writable relay'],
])('a choice with %s is refused', (_, entries, text) => {
  expect(() => setUp().open().choices.save('default', entries)).toThrow(text);
});

test('callers share a pool, which follows its scope and closes with the last of them', async () => {
  const { open, dialled, clock } = setUp();
  const relays = open();
  const scope = `room:${ROOM}`;
  // The pool's key is built from cleaned hints, so both spellings lead to the same pool with two
  // holders.
  const [first, second] = [relays.pool(scope, ['wss://A.example']), relays.pool(scope, [A])];
  for (const view of [first, second]) view.subscribe([{ kinds: [1] }], () => {});
  expect(dialled).toEqual([A]);
  // `A` moves from the hints to the fixed relays, but the resulting list is equal, so the pool is
  // left alone.
  relays.choices.setRoomRelays(ROOM, { fixed: [A] });
  expect(dialled).toEqual([A]);
  relays.choices.setRoomRelays(ROOM, { added: [B, 'ws://far.example'] });
  // rooms share their connections, so that to the first relay stays
  expect(dialled).toEqual([A, B]);

  first.close();
  expect(() => first.subscribe([], () => {})).toThrow('pool is closed');
  await expect(first.publish({} as never)).rejects.toThrow('pool is closed');
  // Closing a view only ends the pool after a wait for what it published. By now that check has
  // run and found `second` still holding it.
  await clock.pass(0);
  expect(second.closed).toBe(false);
  second.close();
  await clock.pass(10_000);
  // No hints this time: the fixed `A` and the announced `B` are enough. Both are dialled again
  // because the old pool and its shared sockets have closed.
  relays.pool(scope).subscribe([{ kinds: [1] }], () => {});
  expect(dialled).toEqual([A, B, A, B]);
});

test('a new choice of defaults leaves connections alone that do not depend on it', () => {
  const { open, dialled } = setUp();
  const relays = open();
  relays.choices.inheritDefaults(`room:${ROOM}`);
  for (const scope of [`room:${ROOM}`, 'profiles']) relays.pool(scope).subscribe([{ kinds: [1] }], () => {});
  relays.choices.save('default', [B]);
  // The first two are the room and `profiles`, which share no socket. Then `profiles` moves to
  // `B`, while the room stays on its inherited `A`.
  expect(dialled).toEqual([A, A, B]);
});

// The third relay is added only if both of the pair can be read and written. In the last row,
// dropping the retired relay would leave just `C`, which is read-only, so the whole list stays.
test.each<[string, readonly RelayHint[], readonly string[]]>([
  ['links of an earlier version gain its third relay', PAIR, [...PAIR, EARLIER_RELAYS.third]],
  ['but not when one of the two is only read', [PAIR[0], { ...both(PAIR[1]), write: false }], PAIR],
  ['a relay that is gone is left out', [RETIRED, A], [A]],
  ['unless nothing could be written without it', [RETIRED, READ_C], [RETIRED, C]],
])('%s', (_, hints, urls) => {
  const relays = setUp().open();
  expect(relays.configuration('lookup', hints).map(({ url }) => url)).toEqual(urls);
});

test('a room that is forgotten leaves nothing behind, in no window', () => {
  const { open } = setUp();
  const [first, second] = [open(), open()];
  first.choices.save(`room:${ROOM}`, [B]);
  first.choices.setRoomRelays(ROOM, { fixed: [C], added: [D] });
  second.choices.forgetRoom(ROOM);
  // Announced relays live in each window's memory, where the other window's `forgetRoom` cannot
  // reach. An empty list clears `D` here.
  first.choices.setRoomRelays(ROOM, { added: [] });
  expect(first.configuration(`room:${ROOM}`)).toEqual([both(A)]);
});

test('a relay learns who a person is only with their permission, and is left alone once that is gone', async () => {
  const { open, dialled, clock } = setUp();
  const relays = open();
  // Fails if it is ever asked to sign. A room id serves as the public key, as one like `x` is
  // refused.
  const signer = { pubkey: ROOM, signEvent: async () => Promise.reject(new Error('not asked')) };
  expect(() => relays.grants.set('profiles', A, signer)).toThrow('No room is selected');
  expect(() => relays.grants.set('default', B, signer)).toThrow('Apply this relay before authenticating');
  expect(() => relays.grants.set('default', A, { ...signer, pubkey: 'x' })).toThrow('Choose a signing account first');

  relays.pool('default').subscribe([{ kinds: [1] }], () => {});
  relays.grants.set('default', 'wss://A.example', signer);
  expect(relays.grants.knownAs('default', A)).toBe(ROOM);
  expect(relays.health('default')).toMatchObject([{ url: A, state: 'connecting', authentication: 'allowed' }]);
  relays.grants.withdrawAll();
  expect(relays.health('default')).toMatchObject([
    { authentication: 'withdrawn', lastError: 'Relay authentication permission withdrawn' },
  ]);
  const before = dialled.length;
  await clock.pass(120_000);
  expect(dialled).toHaveLength(before);
  expect(relays.grants.knownAs('default', A)).toBeNull();

  // Choosing another relay prunes the grants, so `A` comes back without its withdrawal and is
  // connected to again.
  relays.choices.save('default', [B]);
  relays.choices.save('default', [A]);
  expect(relays.health('default')).toMatchObject([{ url: A, state: 'connecting' }]);
});

test('a marked relay is a box of the circle in every window', () => {
  const { open } = setUp();
  const [first, second] = [open(), open()];
  first.circle.mark('wss://A.example', true);
  second.circle.mark(B, true);
  expect(first.configuration('default')).toEqual([{ ...both(A), circle: true }]);
  expect(first.circle.has(B)).toBe(true);
  first.circle.mark(A, false);
  expect(second.configuration('default')).toEqual([both(A)]);
});

test('without permission for public relays none is opened, and what was open says nothing more', () => {
  const { openWith } = setUp();
  const { opened, openSocket } = scriptedSockets();
  let allowed = true;
  const publicTransport: PublicNetwork['publicTransport'] = (open) => {
    if (!allowed) throw new Error('Enable Nostr');
    // Read at each call, so permission can end while a view is open. `listen` reports nothing, so
    // no pool is closed and the silence has to come from the guard around sending.
    return open(() => allowed);
  };
  const relays = openWith({ openSocket, network: { generation: 1, publicTransport, listen: () => () => {} } });
  // `profiles` has sockets of its own, `lookup` goes through the shared ones; each way has its own
  // guard.
  for (const scope of ['profiles', 'lookup']) {
    allowed = true;
    const view = relays.pool(scope);
    view.subscribe([{ kinds: [1] }], () => {});
    const socket = opened.at(-1) as ScriptedSocket;
    socket.open();
    expect(socket.sent).toHaveLength(1);
    allowed = false;
    view.subscribe([{ kinds: [2] }], () => {});
    expect(socket.sent).toHaveLength(1);
  }
  expect(() => relays.pool('profiles')).toThrow('Enable Nostr');
});

test('a message on its way keeps no connection once public relays are no longer allowed', async () => {
  const { openWith, clock } = setUp();
  const { opened, openSocket } = scriptedSockets();
  const network = createAccountNetwork({ store: deviceInMemory(), load: fetch });
  const relays = openWith({ openSocket, network });
  const event = signEvent({ kind: 1, created_at: 1, tags: [], content: '' }, new Uint8Array(32).fill(1));
  const sent = ['profiles', `room:${ROOM}`].map((scope) => {
    const view = relays.pool(scope);
    const published = view.publish(event);
    view.close(); // what it published still goes out
    return published;
  });
  opened[0]?.open();
  await clock.pass(0);
  // Only the first socket was opened. Both last beyond their closed views because the messages are
  // not yet settled.
  expect(opened.map(({ readyState }) => readyState)).toEqual([1, 0]);
  network.choose('private-invitations');
  expect(opened.map(({ readyState }) => readyState)).toEqual([3, 3]);
  for (const each of sent) await expect(each).rejects.toThrow('no relay could be reached');
  await clock.pass(60_000);
  expect(opened).toHaveLength(2);
});

test('a room may go another way than over public relays', () => {
  const { openWith, dialled } = setUp();
  const home = openWith({}).pool('at-home');
  const relays = openWith({ routeRoom: (id, openPublic) => (id === ROOM ? home : openPublic()) });
  expect(relays.pool(`room:${ROOM}`)).toBe(home);
  relays.pool(`lookup:${'cd'.repeat(32)}`).subscribe([{ kinds: [1] }], () => {});
  expect(dialled).toEqual([A]);
});

test('once a room goes another way, public relays do not even get what was on its way', async () => {
  const { openWith, clock } = setUp();
  const { opened, openSocket } = scriptedSockets();
  let end = () => {};
  const relays = openWith({
    openSocket,
    routeRoom(_id, openPublic, endPublic) {
      end = endPublic;
      return openPublic();
    },
  });
  const view = relays.pool(`room:${ROOM}`);
  const event = signEvent({ kind: 1, created_at: 1, tags: [], content: '' }, new Uint8Array(32).fill(1));
  // The expectation is attached before `end`, so that the rejection never goes unhandled.
  const sent = expect(view.publish(event)).rejects.toThrow('no relay could be reached');
  view.close();
  end();
  // Opening the sockets only now gives a message that was still waiting its chance to leave.
  for (const socket of opened) socket.open();
  await clock.pass(30_000);
  await sent;
  expect(opened.flatMap((socket) => socket.all('EVENT'))).toEqual([]);
});

test('callers that ask for a probe within one burst get the same', async () => {
  const { open, clock } = setUp();
  const relays = open();
  const first = relays.probeAll();
  expect(relays.probeAll()).toBe(first);
  await clock.pass(2_000);
  await first;
  // Awaiting the promise here would hang, as the clock moves only by `pass`. The flag shows that
  // the second round ends between 7 and 12 seconds after it was asked for.
  let done = false;
  void relays.probeAll().then(() => {
    done = true;
  });
  await clock.pass(7_000);
  expect(done).toBe(false);
  await clock.pass(5_000);
  expect(done).toBe(true);
});
