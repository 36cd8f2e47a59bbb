/*
 * Plays 60 random steps in one room with three people and two relays, once per seed: somebody
 * speaks, visits or deletes, or a relay loses its disk or changes its silence. Reseeding runs only
 * inside `visit`, through a `pool` that works on the relays' event stores and logs in `back` any
 * deleted message that is published again. That log must be empty after each step. In the end both
 * relays answer, everybody visits once more, and recent messages must be on both relays.
 */
import type { Event } from 'nostr-tools/core';
import { expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { EventStore } from '../../../testing/event-store.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { createSharedStore } from '../records/stores.ts';
import { createReseedPace } from './reseed-pace.ts';
import { reseedArchivedEvents } from './reseed-relays.ts';
import { createReseedTurns } from './reseed-turns.ts';

// Vitest lifts this above the imports, so the modules under test get the replaced key functions
// too.
vi.mock('../../../lib/crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.RESEED_FIRST_RUN, 30);
const STEPS = 60;
const ROOM = 'ab'.repeat(32);
const URLS = ['wss://a.example/', 'wss://b.example/'];
const DAY = 24 * 3600;
/** Relays keep requests to delete for so long, and messages twice as long. */
const REQUEST_SECONDS = 14 * DAY;

test.each(SEEDS)(
  'relays get back all messages that they lose, and none that its sender has deleted (%i)',
  async (seed) => {
    // Choices, pauses and message texts all draw from this one generator. An added or moved
    // `random()` call therefore changes the whole course of a seed.
    const random = seededRandom(seed);
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const clock = createFakeClock(undefined, settleQuickly);
    const now = () => nowSeconds(clock);
    const pace = createReseedPace(clock);
    const relays = URLS.map((url) => ({ url, store: new EventStore(now), isSilent: false }));
    const relayAt = (url: string) => relays.find((relay) => relay.url === url) as (typeof relays)[number];
    const all = (store: EventStore) => [...store.events.values()] as NostrEvent[];
    const people = [1, 2, 3].map((digit) => {
      const sk = new Uint8Array(32).fill(digit);
      // Each person has a store of their own, as on separate devices, so one person's turns say
      // nothing about another's.
      const turns = createReseedTurns(createSharedStore(createMemoryStore()), ROOM, clock);
      return { sk, own: publicKeyOf(sk), archive: createMemoryArchive(), turns };
    });
    const requests: NostrEvent[] = [];
    const deleted = new Set<string>();
    const back: string[] = [];

    const pool = {
      describe: () => URLS.map((url) => ({ url, read: true, write: true })),
      async query(url: string, filters: readonly object[]) {
        const { store, isSilent } = relayAt(url);
        if (isSilent) return { events: [], complete: false };
        return { events: store.find(filters as Parameters<EventStore['find']>[0]) as NostrEvent[], complete: true };
      },
      async publishQuietly(url: string, event: NostrEvent) {
        if (relayAt(url).isSilent) throw new Error('The relay is silent.');
        // Logged before the store sees the event: the attempt alone is a failure, whether or not
        // the store would take it.
        if (deleted.has(event.id)) back.push(event.id);
        relayAt(url).store.add(event as Event);
      },
    };

    /** Somebody opens the room for an hour. */
    async function visit({ archive, turns, own }: (typeof people)[number]): Promise<void> {
      // Catches up first, as an open room would: messages on the relays that answer go into the
      // archive and can be given back later.
      for (const { store, isSilent } of relays) {
        for (const event of isSilent ? [] : all(store))
          if (event.kind === 1460 && !archive.kept.has(event.id)) archive.keep(event);
      }
      const end = new AbortController();
      const stream = { kind: 1460, d: ROOM, limit: 500, since: now() - 2 * REQUEST_SECONDS };
      // Not awaited yet, because its pauses end only when the fake clock moves. The hour passes
      // first, then the abort ends whatever still waits.
      const giving = reseedArchivedEvents([stream], { pool, archive, turns, clock, pace, own, signal: end.signal });
      await clock.pass(3_600_000);
      end.abort();
      await giving;
    }

    function say({ sk, archive }: (typeof people)[number]): void {
      const event = signEvent({ kind: 1460, created_at: now(), tags: [['d', ROOM]], content: `${random()}` }, sk);
      archive.keep(event);
      // A silent relay misses the message, which is one way for it to lack something later.
      for (const { store, isSilent } of relays) if (!isSilent) store.add(event as Event);
    }

    /** Whoever tidies up asks until every relay has heard it. */
    function tidyUp({ sk, own, archive }: (typeof people)[number]): void {
      // Only the sender's own archive loses these. Copies in the archives of the others remain,
      // and those are what must not go out again.
      const ids = [...archive.kept.values()].flatMap(({ event }) => (event.pubkey === own ? event.id : []));
      for (const id of ids) archive.lose(id);
      for (const id of ids) deleted.add(id);
      for (const relay of relays) relay.isSilent = false;
      const request = signEvent({ kind: 5, created_at: now(), tags: ids.map((id) => ['e', id]), content: '' }, sk);
      requests.push(request);
      for (const { store } of relays) store.add(request as Event);
    }

    /** Not both disks at once, as long as somebody may still come who has not heard. */
    function loseDisk(relay: (typeof relays)[number]): void {
      const others = relays.filter((each) => each !== relay);
      const isKnown = ({ id }: NostrEvent) => others.some(({ store }) => store.events.has(id));
      // A new store forgets deletions as well. A request from 3 days ago must therefore be on the
      // other relay before this disk may go; one from 9 days ago no longer matters.
      const recent = requests.filter(({ created_at }) => created_at > now() - 8 * DAY);
      if (recent.every(isKnown)) relay.store = new EventStore(now);
    }

    function growOld(): void {
      for (const relay of relays) {
        const kept = all(relay.store).filter(
          ({ kind, created_at }) => created_at > now() - (kind === 5 ? REQUEST_SECONDS : 2 * REQUEST_SECONDS),
        );
        relay.store = new EventStore(now);
        for (const event of kept) relay.store.add(event as Event);
      }
    }

    for (let step = 0; step < STEPS; step++) {
      const dice = random();
      const somebody = pick(people);
      if (dice < 0.35) say(somebody);
      else if (dice < 0.7) await visit(somebody);
      else if (dice < 0.8) tidyUp(somebody);
      else if (dice < 0.9) loseDisk(pick(relays));
      else pick(relays).isSilent = random() < 0.5;
      // The cube favours short waits: a draw of 0.5 gives 0.125 * 12 = 1.5 days, and none reaches
      // 12 days.
      await clock.pass(random() ** 3 * 12 * DAY * 1000);
      growOld();
      expect(back, `something that was deleted came back in step ${step}`).toEqual([]);
    }

    for (const relay of relays) relay.isSilent = false;
    for (const somebody of people) {
      await clock.pass(DAY * 1000);
      await visit(somebody);
    }
    for (const { archive, own } of people) {
      for (const { event } of archive.kept.values()) {
        // Demands a person's own messages from the last 28 - 4 = 24 days. Deleted ones are not
        // among them, since `tidyUp` took them out of this archive.
        if (event.pubkey !== own || event.created_at < now() - 2 * REQUEST_SECONDS + 4 * DAY) continue;
        for (const { store } of relays)
          expect(store.events.has(event.id), 'a relay lacks what somebody said').toBe(true);
      }
    }
  },
);
