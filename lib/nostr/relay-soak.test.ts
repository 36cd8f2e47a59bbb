import { expect, test } from 'vitest';
import { createFakeClock, settleQuickly } from '../../testing/fake-clock.ts';
import { createMoodyRelay, seededRandom } from '../../testing/moody-relay.ts';
import { every, nowSeconds } from '../flow/clock.ts';
import { signEvent } from './event.ts';
import { RelayPool } from './relay-pool.ts';

/** Environment variables for a longer run: QUENDLE_SOAK_SEED=7 QUENDLE_SOAK_EVENTS=5000 */
const SEED = Number(process.env.QUENDLE_SOAK_SEED ?? 1);
const EVENTS = Number(process.env.QUENDLE_SOAK_EVENTS ?? 200);
const DAY_MS = 86_400_000;
const PROBE_EVERY_MS = 600_000;
/** Without this limit, a relay that is never asked again would show only when its connection ends. */
const LONGEST_WAY_SECONDS = 1_800;

test('in a day with five bad relays no event that one of them kept is lost, and none comes twice', async () => {
  const clock = createFakeClock(undefined, settleQuickly);
  const random = seededRandom(SEED);
  const relays = new Map(
    ['a', 'b', 'c', 'd', 'e'].map((name) => [`wss://${name}.example/`, createMoodyRelay(clock, random)]),
  );
  const openSocket = (url: string) => relays.get(url)?.openSocket() as WebSocket;
  const [writer, reader] = [0, 1].map(() => new RelayPool([...relays.keys()], { clock, random, openSocket })) as [
    RelayPool,
    RelayPool,
  ];

  const heard: string[] = [];
  let longestWay = 0;
  reader.subscribe([{ kinds: [1460], since: nowSeconds(clock) - 60 }], ({ id, created_at }) => {
    heard.push(id);
    longestWay = Math.max(longestWay, nowSeconds(clock) - created_at);
  });
  const stopProbes = every(clock, PROBE_EVERY_MS, () => void reader.probe());
  const ann = new Uint8Array(32).fill(1);
  for (let number = 0; number < EVENTS; number++) {
    const event = signEvent({ kind: 1460, created_at: nowSeconds(clock), tags: [], content: `${number}` }, ann);
    // an event that only one relay has can come from no other
    const url = [...relays.keys()][Math.floor(random() * (relays.size + 1))];
    const published = url ? writer.publishQuietly(url, event) : writer.publish(event);
    published.catch(() => {}); // some events are refused by every relay
    await clock.pass((random() * 2 * DAY_MS) / EVENTS);
  }
  for (const relay of relays.values()) relay.calm = true;
  await clock.pass(1_800_000);

  stopProbes();
  for (const pool of [writer, reader]) pool.close();
  const kept = new Set([...relays.values()].flatMap((relay) => [...relay.kept.keys()]));
  expect(kept.size).toBeGreaterThan(EVENTS / 2);
  expect(heard.toSorted()).toEqual([...kept].sort());
  expect(longestWay).toBeLessThan(LONGEST_WAY_SECONDS);
});
