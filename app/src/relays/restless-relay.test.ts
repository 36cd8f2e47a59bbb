import { expect, test } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import type { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { createNetwork, roomIdOf } from './windows-fixture.ts';

const CHAT = 1460;
const SECRET = new Uint8Array(32).fill(1);
const MINUTE = 60_000;

/** Somebody with so many rooms. */
function setUp(rooms: number) {
  const { clock, relays, openWindow } = createNetwork(seededRandom(1));
  const relay = relays[0] as ReturnType<typeof createRelayOnClock>;
  const { connections } = openWindow();
  const heard = new Set<string>();
  const ids = Array.from({ length: rooms }, (_, room) => roomIdOf(room));
  const greetEverywhere = () => {
    for (const id of ids) {
      relay.take(signEvent({ kind: CHAT, created_at: nowSeconds(clock), tags: [['d', id]], content: '' }, SECRET));
    }
  };
  const begin = () => {
    greetEverywhere();
    for (const id of ids) {
      connections.pool(`room:${id}`).subscribe([{ kinds: [CHAT], '#d': [id] }], (event) => heard.add(event.id));
    }
  };
  const dialsWithin = async (milliseconds: number) => {
    const before = relay.dials;
    await clock.pass(milliseconds);
    return relay.dials - before;
  };
  return { clock, relay, connections, heard, greetEverywhere, begin, dialsWithin };
}

test('a relay that hangs up after each answer is dialled a few times, then once a minute', async () => {
  const { relay, connections, begin, dialsWithin } = setUp(14);
  relay.hangUp(true);
  begin();
  expect(await dialsWithin(MINUTE)).toBeLessThanOrEqual(5);
  expect([await dialsWithin(MINUTE), await dialsWithin(MINUTE)]).toEqual([1, 1]);
  connections.reconnect();
  expect(await dialsWithin(5_000)).toBeGreaterThanOrEqual(2);
});

test('one that hangs up on many questions gets one, two, four of them, and all rooms hear it soon', async () => {
  const { clock, relay, heard, begin } = setUp(60);
  relay.hangUp(true);
  begin();
  await clock.pass(MINUTE);
  relay.hangUp(false);
  const before = heard.size;
  while (heard.size === before) await clock.pass(1_000);
  await clock.pass(15_000);
  expect(heard.size).toBe(60);
});

test('after a new start of the relay all rooms are back within seconds', async () => {
  const { clock, relay, heard, greetEverywhere, begin, dialsWithin } = setUp(14);
  begin();
  await clock.pass(MINUTE);
  relay.cut();
  greetEverywhere();
  expect([await dialsWithin(6_000), heard.size]).toEqual([2, 28]);
});
