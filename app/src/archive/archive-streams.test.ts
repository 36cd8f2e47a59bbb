import { expect, test, vi } from 'vitest';
import type { ArchiveStream } from '../../../lib/chat/archive-port.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { deviceInMemory, personInMemory } from '../records/records-fixture.ts';
import { createRoomArchives } from './archive-streams.ts';
import type { RoomArchive } from './room-archive.ts';

const ROOM = 'a0'.repeat(32);
const LIST = `quendle.archive-streams.v1.${ROOM}`;
const [FIRST, SECOND, DESIGN] = ['a1', 'a2', 'd2'].map((byte) => byte.repeat(32)) as [string, string, string];

const event = (d: string, kind: number = KINDS.CHAT): NostrEvent => {
  return { id: '', pubkey: '', created_at: 0, kind, tags: [['d', d]], content: '', sig: '' };
};

/** An archive of which only the names of the streams matter. */
function start(store = deviceInMemory()) {
  const streams = new Set<string>();
  const nameOf = ({ kind, d }: ArchiveStream) => `${kind}:${d.slice(0, 2)}`;
  const archive = {
    keep: vi.fn(({ kind, tags }) => void streams.add(nameOf({ kind, d: tags[0]?.[1] ?? '' }))),
    forget: vi.fn(async (stream) => void streams.delete(nameOf(stream))),
    read: async () => [],
    written: async () => true,
    flushed: async () => true,
    migrationSnapshot: async () => ({ complete: true, entries: [] }),
  } satisfies RoomArchive;
  return {
    store,
    archive,
    rooms: createRoomArchives(archive, store, createFakeClock()),
    left: () => [...streams].sort(),
  };
}

/** The main conversation under three keys, a channel under the third, and the rekeys. */
function fill({ rooms }: ReturnType<typeof start>): void {
  const room = rooms.of(ROOM, personInMemory());
  room.keep(event(ROOM));
  room.keep(event(ROOM, KINDS.ROOM_REKEY));
  room.keep(event(FIRST), { epoch: FIRST });
  room.keep(event(SECOND), { epoch: SECOND });
  room.keep(event(DESIGN), { epoch: SECOND });
}

test('a room’s streams are found again by the next start, and by two windows at once', async () => {
  const one = start();
  const other = start(one.store);
  fill(one);
  const room = one.rooms.of(ROOM, personInMemory());
  other.rooms.of(ROOM, personInMemory()).keep(event('b7'.repeat(32)), { epoch: FIRST });
  const overwritten = one.store.get(LIST) ?? '';
  room.keep(event('c7'.repeat(32)), { epoch: FIRST });
  // the other window had read the list a moment before
  one.store.set(LIST, overwritten);
  room.keep(event('c8'.repeat(32)), { epoch: FIRST });

  const next = start(one.store);
  await next.rooms.forgetRoom(ROOM);
  const forgotten = next.archive.forget.mock.calls.map(([{ d }]) => d.slice(0, 2));
  expect(forgotten.sort().join(' ')).toBe('a0 a0 a1 a2 b7 c7 c8 d2');
  expect(one.store.keys()).toEqual([]);
});

test('a room that moves leaves behind what only this device can read', async () => {
  const room = start();
  fill(room);
  const snapshot = vi.spyOn(room.archive, 'migrationSnapshot');
  await room.rooms.everythingOf(ROOM, [SECOND]);
  const streams = [ROOM, FIRST].map((d) => ({ kind: KINDS.CHAT, d }));
  expect(snapshot.mock.lastCall).toEqual([expect.arrayContaining([...streams, { kind: KINDS.ROOM_REKEY, d: ROOM }])]);
  expect(snapshot.mock.lastCall?.flat()).toHaveLength(3);
});

test('a stream that cannot be removed stays on the list', async () => {
  const room = start();
  fill(room);
  const { forget } = room.archive;
  forget.mockRejectedValueOnce(new Error('The disk is busy.'));
  await expect(room.rooms.forgetRoom(ROOM)).rejects.toThrow('The disk is busy.');
  expect(room.left()).toEqual(['1460:a0']);
  expect(JSON.parse(room.store.get(LIST) ?? '')).toEqual([{ kind: KINDS.CHAT, d: ROOM }]);
  await room.rooms.forgetRoom(ROOM);
  expect([room.left(), room.store.keys()]).toEqual([[], []]);
});

test('work from before a room was forgotten writes nothing of it any more, and a member who returns begins anew', async () => {
  const room = start();
  const person = personInMemory();
  const before = room.rooms.of(ROOM, person);
  before.keep(event(ROOM));
  const forget = room.archive.forget.getMockImplementation();
  room.archive.forget.mockImplementation(async (stream) => {
    before.keep(event(FIRST), { epoch: FIRST });
    await forget?.(stream);
  });
  await room.rooms.forgetRoom(ROOM);
  before.keep(event(SECOND), { epoch: SECOND });
  before.spans?.set('chat', { from: 1, until: 2, askedAt: 2, isOver: false });
  expect([room.left(), room.store.keys(), person.keys()]).toEqual([[], [], []]);

  const after = room.rooms.of(ROOM, person);
  after.keep(event(FIRST), { epoch: FIRST });
  expect([room.left(), room.store.keys()]).toEqual([['1460:a1'], [LIST]]);
});

test('a store that is full costs no event', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const set = () => {
    throw new Error('Storage is full.');
  };
  const room = start({ ...deviceInMemory(), set });
  fill(room);
  expect(room.left()).toHaveLength(5);
  warn.mockRestore();
});

test.for(['{"d":', '{}', '[1,{"kind":"1460","d":"a1"},{"kind":1460}]'])(
  'of a damaged list (%s) what can be known is used',
  async (list) => {
    const room = start(deviceInMemory([[LIST, list]]));
    room.archive.keep(event(ROOM));
    await room.rooms.forgetRoom(ROOM);
    expect([room.left(), room.store.keys()]).toEqual([[], []]);
  },
);
