import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { ArchivePort } from './archive-port.ts';
import type { ConversationLogOptions } from './conversation-log.ts';
import { createRoom, createWriter, DAY, epoch, keysOf, openLog, texts } from './conversation-log-fixture.ts';

const DAY_MS = DAY * 1000;

/** Ben writes. Ann comes and goes, and her device keeps what it has received. */
function createTwo() {
  const room = createRoom();
  const { clock, relay } = room;
  const writer = createWriter(clock, 3, 'Ben', 400 * DAY);
  const archive = createMemoryArchive();
  const given: NostrEvent[] = [];

  /** A connection on which relays return at most this many events. */
  function connect(most: number): Transport {
    const transport = relay.connect();
    return {
      ...transport,
      subscribe(filters, onEvent, onStoredEnd) {
        let left = most;
        const hear = (event: NostrEvent) => {
          if (left-- <= 0) return;
          given.push(event);
          onEvent(event);
        };
        return transport.subscribe(filters, hear, (wholeSince) => left > 0 && onStoredEnd?.(wholeSince));
      },
    };
  }

  return {
    room,
    archive,
    given,
    writer,
    async annComes(options: Partial<ConversationLogOptions> = {}, most = Number.POSITIVE_INFINITY) {
      given.length = 0;
      const log = openLog(room, { archive, transport: connect(most), isMember: () => true, ...options });
      await clock.pass(5000);
      return log;
    },
    /** Ben writes one message a day. */
    async benSays(words: readonly string[], options: Partial<ConversationLogOptions> = {}) {
      const log = openLog(room, { writer, ...options });
      for (const text of words) {
        await log.send(text);
        await clock.pass(DAY_MS);
      }
      log.close();
    },
  };
}

test('relays are asked only for new messages, and for those that were written offline the day before', async () => {
  const { room, writer, given, annComes, benSays } = createTwo();
  await benSays(['Mon', 'Tue', 'Wed', 'Thu', 'Fri']);
  const offline = openLog(room, { writer }).prepare('Written on the train');
  (await annComes()).close();
  await room.clock.pass((DAY_MS * 20) / 24);
  await room.relay.connect().publish(offline.event);
  await benSays(['New']);
  const log = await annComes();
  expect(texts(log)).toEqual(['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Written on the train', 'New']);
  expect(given.map((event) => log.read(event)?.text)).toEqual(['New', 'Written on the train', 'Fri', 'Thu']);
});

test.each([false, true])(
  'a device that leaves before relays have answered gets all missed days on the next visit (with a new key: %s)',
  async (hasMoved) => {
    const { room, annComes, benSays } = createTwo();
    await benSays(['Before']);
    (await annComes()).close();
    await benSays(['Mon', 'Tue', 'Wed']);
    const keys = hasMoved ? { epoch: keysOf(9), past: [{ ...epoch, leftAt: nowSeconds(room.clock) }] } : {};
    await benSays(['Thu', 'Fri'], keys);
    const hasty = await annComes(keys, 2);
    expect(texts(hasty)).toContain('Fri');
    expect(texts(hasty)).not.toContain('Mon');
    hasty.close();
    expect(texts(await annComes(keys))).toEqual(['Before', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri']);
  },
);

test('messages on a relay that was away arrive with the daily request for everything', async () => {
  const { room, writer, archive, annComes, benSays } = createTwo();
  await benSays(['Mon']);
  const elsewhere = openLog(room, { writer }).prepare('On another relay');
  await room.clock.pass(1000);
  await benSays(['Tue', 'Wed', 'Thu']);
  (await annComes()).close();
  await room.relay.connect().publish(elsewhere.event);
  const log = await annComes();
  expect(texts(log)).toEqual(['Mon', 'Tue', 'Wed', 'Thu']);
  await Promise.all([archive.askAll(), room.clock.pass(1000)]);
  expect(texts(log)).toEqual(['Mon', 'On another relay', 'Tue', 'Wed', 'Thu']);
});

test('messages of a blocked member can be read after unblocking, and kept ones are hidden after blocking', async () => {
  const { annComes, benSays } = createTwo();
  await benSays(['Mon']);
  (await annComes()).close();
  await benSays(['Tue', 'Wed', 'Thu']);
  const log = await annComes({ isBlocked: () => true });
  expect(texts(log)).toEqual([]);
  log.close();
  expect(texts(await annComes())).toEqual(['Mon', 'Tue', 'Wed', 'Thu']);
});

test('once they are in the log, the events from the archive are let go', async () => {
  const { archive, annComes, benSays } = createTwo();
  await benSays(['Mon', 'Tue', 'Wed']);
  (await annComes()).close();
  const given: WeakRef<NostrEvent>[] = [];
  const read: ArchivePort['read'] = async (wanted) => {
    const events = (await archive.read(wanted)).map((event) => ({ ...event }));
    given.push(...events.map((event) => new WeakRef(event)));
    return events;
  };
  const log = await annComes({ archive: { ...archive, read } });
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  await expect
    .poll(() => {
      collect();
      return given.filter((event) => event.deref()).length;
    })
    .toBe(0);
  expect([given.length > 0, texts(log)]).toEqual([true, ['Mon', 'Tue', 'Wed']]);
});

test('an archive that never answers does not keep a room empty', async () => {
  const { archive, annComes, benSays } = createTwo();
  await benSays(['Mon', 'Tue']);
  const stuck = { ...archive, read: () => new Promise<never>(() => {}) };
  expect(texts(await annComes({ archive: stuck }))).toEqual(['Mon', 'Tue']);
});
