import type { Event } from 'nostr-tools/core';
import { expect, test } from 'vitest';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { EventStore } from '../../../testing/event-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import { createSharedStore } from '../records/stores.ts';
import { reseedArchivedEvents } from './reseed-relays.ts';
import { createReseedTurns } from './reseed-turns.ts';

const [annSk, benSk] = [1, 2].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array];
const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;
const ROOM = 'ab'.repeat(32);
const STREAM = { kind: 1460, d: ROOM, limit: 500 };
const START = 1_767_225_600;

const said = (index: number, tags: readonly string[][] = []) =>
  signEvent({ kind: 1460, created_at: START - 1000 + index, tags: [['d', ROOM], ...tags], content: `${index}` }, annSk);
const deletionBy = (secretKey: Uint8Array, { id }: NostrEvent) =>
  signEvent({ kind: 5, created_at: START, tags: [['e', id]], content: '' }, secretKey);

type Relay = { readonly store: EventStore; asked: number; isSilent: boolean };

/** A device that has kept these messages, in a room with two relays. */
function setUp(kept: readonly NostrEvent[]) {
  const clock = createFakeClock(START * 1000);
  const archive = createMemoryArchive();
  for (const event of kept) archive.keep(event);
  const relays = new Map<string, Relay>(
    [A, B].map((url) => [url, { store: new EventStore(() => 0), asked: 0, isSilent: false }]),
  );
  const relay = (url: string) => relays.get(url) as Relay;
  const sent: [string, string][] = [];
  const turns = createReseedTurns(createSharedStore(createMemoryStore()), ROOM, clock);
  const has = (url: string, ...events: readonly NostrEvent[]) => {
    for (const event of events) relay(url).store.add(event as Event);
  };

  async function run(budget?: number) {
    sent.length = 0;
    for (const each of relays.values()) each.asked = 0;
    const ending = reseedArchivedEvents([STREAM], {
      archive,
      turns,
      clock,
      isAlive: () => true,
      ...(budget !== undefined && { budget }),
      pool: {
        describe: () => [A, B].map((url) => ({ url, read: true, write: true })),
        async query(url, filters) {
          relay(url).asked++;
          const found = relay(url).store.find(filters as unknown as Parameters<EventStore['find']>[0]) as NostrEvent[];
          return relay(url).isSilent ? { events: [], complete: false } : { events: found, complete: true };
        },
        async publishQuietly(url, event) {
          sent.push([url, event.content]);
          has(url, event);
        },
      },
    });
    await clock.pass(60_000);
    return ending;
  }
  return { clock, archive, relay, has, run, sent };
}

const all = Array.from({ length: 20 }, (_, index) => said(index));

test('a relay gets back the newest of what it has lost, once a day', async () => {
  const { clock, has, run, sent, relay } = setUp(all);
  has(A, ...all.slice(0, 10), ...all.slice(15));
  has(B, ...all);
  expect(await run(3)).toEqual(new Map([[A, 3]]));
  expect(sent).toEqual([
    [A, '14'],
    [A, '13'],
    [A, '12'],
  ]);

  expect([await run(), relay(A).asked, relay(B).asked]).toEqual([new Map(), 0, 0]);
  await clock.pass(600_000);
  expect(await run()).toEqual(new Map([[A, 2]]));
  await clock.pass(23 * 3_600_000);
  expect([await run(), relay(A).asked]).toEqual([new Map(), 0]);
  await clock.pass(3_600_000);
  expect([await run(), relay(A).asked]).toEqual([new Map(), 1]);
});

test('what must not go out stays here', async () => {
  const [forged, quiet, over] = [said(30), said(31), said(32, [['expiration', String(START - 1)]])];
  const { archive, run, sent } = setUp([...all.slice(0, 2), { ...forged, sig: '0'.repeat(128) }, over]);
  archive.keep(quiet, { quiet: true });
  await run();
  expect(sent).toEqual([
    [A, '1'],
    [A, '0'],
    [B, '1'],
    [B, '0'],
  ]);
});

test('what somebody has deleted does not come back, whichever relay knows of it', async () => {
  const { clock, has, run, sent, relay } = setUp(all);
  const [first, second] = all as [NostrEvent, NostrEvent];
  has(A, ...all.slice(2));
  has(B, ...all.slice(2), deletionBy(annSk, first), deletionBy(benSk, second));
  relay(B).isSilent = true;
  await run();
  expect(sent).toEqual([]);
  await clock.pass(600_000);
  relay(B).isSilent = false;
  await run();
  expect(sent).toEqual([
    [A, '1'],
    [B, '1'],
  ]);
});

test('nobody waits for ever for a relay that is gone', async () => {
  const { clock, run, sent, relay } = setUp(all.slice(0, 1));
  relay(B).isSilent = true;
  await run();
  await clock.pass(29 * 24 * 3_600_000);
  await run();
  expect(sent).toEqual([]);
  await clock.pass(2 * 24 * 3_600_000);
  await run();
  expect(sent).toEqual([[A, '0']]);
});
