import { expect, test, vi } from 'vitest';
import { systemClock } from '../../../lib/flow/clock.ts';
import { eventId, type NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { createStoredStreams } from './archive-store.ts';
import { createRoomArchive } from './room-archive.ts';

const ROOM = 'ab'.repeat(32);
const DATABASE = 'quendle-busy-archive';
const KEPT = 2000;
const AT_ONCE = 500;
const TIMES = 3;

let written = 0;

/** The next messages of the room. Nobody checks signatures here. */
const messages = (count: number): readonly NostrEvent[] =>
  Array.from({ length: count }, () => {
    const at = { created_at: 1_767_225_600 + written, content: `Line ${written++} of what has been said` };
    const event = { pubkey: '1'.repeat(64), kind: KINDS.CHAT, tags: [['d', ROOM]], ...at };
    return { id: eventId(event), ...event, sig: '0'.repeat(128) };
  });

test('history is read in full while a relay delivers and another window writes', async () => {
  const onStorageFailure = vi.fn();
  const openWindow = () =>
    createRoomArchive({
      streams: createStoredStreams({ database: DATABASE }),
      clock: systemClock,
      onStorageFailure,
    });
  const [here, there] = [openWindow(), openWindow()];
  const keep = (archive: typeof here, events: readonly NostrEvent[]) => {
    for (const event of events) archive.keep(event);
  };
  keep(here, messages(KEPT));
  await here.flushed();

  for (const others of [[], [there]]) {
    for (let time = 0; time < TIMES; time++) {
      const [before] = messages(1);
      for (const each of [here, ...others]) keep(each, messages(AT_ONCE));
      const wanted = { kind: KINDS.CHAT, d: ROOM, limit: AT_ONCE };
      // the second one cannot be answered from memory
      const [newest, older] = await Promise.all([here.read(wanted), here.read({ ...wanted, before, checked: true })]);
      expect([newest.length, older.length]).toEqual([AT_ONCE, AT_ONCE]);
    }
  }
  await Promise.all([here.flushed(), there.flushed()]);
  const all = await openWindow().read({ kind: KINDS.CHAT, d: ROOM, limit: 2 * written, checked: true });
  expect(all).toHaveLength(KEPT + 3 * TIMES * AT_ONCE);
  expect(onStorageFailure).not.toHaveBeenCalled();
});
