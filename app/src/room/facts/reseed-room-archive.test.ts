import { expect, test } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../../testing/memory-archive.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createSharedStore } from '../../records/stores.ts';
import { reseedRoomArchive } from './reseed-room-archive.ts';

const roomId = 'ab'.repeat(32);
const RELAY = 'wss://a.example/';
const HOUR_MS = 3_600_000;

test('a relay gets back the changes of a room’s key within a day and an hour, while the room stays open', async () => {
  expectWarning('room archive: returned 1 event');
  const clock = createFakeClock();
  const life = createLife();
  const archive = createMemoryArchive();
  const template = { kind: KINDS.ROOM_REKEY, created_at: nowSeconds(clock) - 10, tags: [['d', roomId]], content: '' };
  archive.keep(signEvent(template, new Uint8Array(32).fill(1)));
  let held: readonly NostrEvent[] = [];
  const room = {
    session: { roomId, chat: { stream: roomId } },
    transport: {
      closed: false,
      describe: () => [{ url: RELAY, read: true, write: true }],
      query: async (_url: string, [{ kinds }]: [{ kinds: readonly number[] }]) => ({
        events: held.filter(({ kind }) => kinds.includes(kind)),
        complete: true,
      }),
      async publishQuietly(_url: string, event: NostrEvent) {
        held = [...held, event];
      },
    },
    page: { clock, archives: { conversationsUnder: () => [], of: () => archive, pace: async () => {} } },
    person: { records: createSharedStore(createMemoryStore()) },
    signal: life.signal,
    onClose: life.onClose,
  };
  reseedRoomArchive(room as unknown as OpenRoom);
  await clock.pass(60_000);
  expect(held).toHaveLength(1);
  held = [];
  await clock.pass(25 * HOUR_MS);
  expect(held).toHaveLength(1);

  held = [];
  await life.close();
  await clock.pass(25 * HOUR_MS);
  expect(held).toEqual([]);
});
