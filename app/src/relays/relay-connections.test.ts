import { expect, test, vi } from 'vitest';
import type { RelaySocket } from '../../../lib/nostr/relay-client.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { RelayConnections } from './relay-connections.ts';

const ROOM = 'ab'.repeat(32);
const [A, B, C, D] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/', 'wss://d.example/'];
const both = (url: string) => ({ url, read: true, write: true });
const READ_C = { url: C, read: true, write: false };
const WRITE_D = { url: D, read: false, write: true };

/** Windows of one browser: each call of `open` is a new one over the same storage. */
function setUp() {
  const kept = new Map<string, string>();
  let full = false;
  const store: KeyValueStore = {
    get: (key) => kept.get(key) ?? null,
    set(key, text) {
      if (full) throw new Error('storage is full');
      kept.set(key, text);
    },
    remove: (key) => void kept.delete(key),
    keys: () => [...kept.keys()],
  };
  const dialled: string[] = [];
  const openSocket = (url: string): RelaySocket => {
    dialled.push(url);
    const nothing = { onopen: null, onmessage: null, onclose: null, onerror: null };
    return { ...nothing, readyState: 0, send: () => {}, close: () => {} };
  };
  const clock = createFakeClock();
  const open = () => new RelayConnections(store, [A], { clock, openSocket, random: () => 0.5 });
  return { open, dialled, clock, fill: () => (full = true) };
}

test('a room speaks over its fixed relays first, then over those of the person', () => {
  const relays = setUp().open();
  expect(relays.configuration('default')).toEqual([both(A)]);
  expect(relays.configuration('lookup:x', [B])).toEqual([both(B)]);
  relays.save('default', [READ_C, WRITE_D]);
  expect(relays.setRoomRelays(ROOM, { fixed: [A, B] })).toBe(true);
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(A), both(B), READ_C, WRITE_D]);
});

test('a room that was made here stays on the defaults of its first day', () => {
  const relays = setUp().open();
  relays.save('default', [both(B), READ_C]);
  relays.inheritDefaults(`room:${ROOM}`);
  relays.save('default', [D]);
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(B), READ_C]);
  expect(relays.configuration(`room:${ROOM}`, [C, D])).toEqual([READ_C, both(D)]);
  expect(() => relays.inheritDefaults('default')).toThrow('No room is selected');
});

test('only a signed relay list replaces another', () => {
  const relays = setUp().open();
  expect(relays.setRoomRelays(ROOM, { fixed: ['ws://far.example/'] })).toBe(false);
  expect(relays.setRoomRelays(ROOM, { fixed: [A] })).toBe(true);
  expect(relays.setRoomRelays(ROOM, { fixed: [B] })).toBe(false);
  expect(relays.setRoomRelays(ROOM, { fixed: [B], signed: true })).toBe(true);
  expect(relays.setRoomRelays(ROOM, { fixed: [B], signed: true })).toBe(false);
  expect(relays.setRoomRelays(ROOM, { fixed: [A] })).toBe(false);
  expect(relays.roomRelays(ROOM)).toEqual({ c: [B], signed: true });
});

test('two windows do not undo what the other one keeps', () => {
  const { open } = setUp();
  const [first, second] = [open(), open()];
  first.save(`room:${ROOM}`, [B]);
  first.setRoomRelays(ROOM, { fixed: [A], signed: true });
  second.save('default', [C]);
  expect(second.setRoomRelays(ROOM, { fixed: [D] })).toBe(false);
  const later = open();
  expect(later.configuration(`room:${ROOM}`)).toEqual([both(A), both(B)]);
  expect(later.configuration('default')).toEqual([both(C)]);
});

test('with full storage a choice is refused, and a room still finds its relays', () => {
  const { open, fill } = setUp();
  const relays = open();
  fill();
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  expect(() => relays.save('default', [B])).toThrow('storage is full');
  expect(relays.configuration('default')).toEqual([both(A)]);
  expect(relays.setRoomRelays(ROOM, { fixed: [B] })).toBe(true);
  expect(relays.configuration(`room:${ROOM}`)).toEqual([both(B), both(A)]);
  expect(warned).toHaveBeenCalledOnce();
  warned.mockRestore();
});

test.each([
  ['nine relays', Array.from({ length: 9 }, (_, index) => `wss://r${index}.example`), 'use at most 8 relays'],
  ['nothing to write to', [READ_C], 'Keep at least one readable relay and one writable relay'],
])('a choice with %s is refused', (_, entries, text) => {
  expect(() => setUp().open().save('default', entries)).toThrow(text);
});

test('callers share a pool, which follows its scope and closes with the last of them', async () => {
  const { open, dialled, clock } = setUp();
  const relays = open();
  const scope = `room:${ROOM}`;
  const [first, second] = [relays.pool(scope), relays.pool(scope)];
  for (const view of [first, second]) view.subscribe([{ kinds: [1] }], () => {});
  expect(dialled).toEqual([A]);
  relays.setRoomRelays(ROOM, { fixed: [A] });
  expect(dialled).toEqual([A]);
  relays.setRoomRelays(ROOM, { fixed: [B], signed: true });
  expect(dialled).toEqual([A, B, A]);

  first.close();
  expect(() => first.subscribe([], () => {})).toThrow('pool is closed');
  await expect(first.publish({} as never)).rejects.toThrow('pool is closed');
  await clock.pass(0);
  expect(second.closed).toBe(false);
  second.close();
  await clock.pass(0);
  relays.pool(scope).subscribe([{ kinds: [1] }], () => {});
  expect(dialled).toHaveLength(5);
});
