/*
 * Runs whole windows against a relay in memory and a fake clock, and compares what members of a
 * quiet room read with what the relay holds. The windows have to be joined before anyone writes,
 * and the clock has to be moved on before a message arrives.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { GIFT_WRAP } from '../../../lib/quiet/padded-wrap.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { quietRoomLink } from '../../../testing/quiet-room.ts';
import { openWindow } from '../joining/ways-in-fixture.ts';
import { participantKey } from '../records/participant-key.ts';

const SLOT_MS = 5 * 60 * 1000;

test('three people write to each other in a quiet room, and its relay is neither told nor asked what', async () => {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const windows = [0, 1, 2].map(() => openWindow({ clock, relay }));
  const members = windows.map(({ records }) => publicKeyOf(participantKey(records, null, nowSeconds(clock))));
  const link = quietRoomLink(members, 'wss://memory.example/');
  for (const { ways } of windows) ways.open(link, 'Choir', true);
  await clock.pass(5000);
  // The poll tries again in real time, for work that moving the fake clock doesn't finish by
  // itself.
  await expect.poll(() => windows.map(({ stage }) => stage.shown?.phase.at)).toEqual(['joined', 'joined', 'joined']);

  const [ann] = windows.map((window) => window.room());
  const prepared = ann?.session.chat.prepare('Tonight at eight');
  // Not awaited, since the clock has to move on below while the message still waits for its slot.
  void prepared?.publish();
  await clock.pass(1000);
  expect(ann?.transport.secondsUntil?.(prepared?.event.id ?? '')).toBeGreaterThan(0);
  // Two slots, or ten minutes, contain one whole slot wherever within a slot the message was
  // written.
  await clock.pass(2 * SLOT_MS);
  for (const window of windows) {
    expect(
      window
        .room()
        .session.chat.messages()
        .map(({ text }) => text),
    ).toEqual(['Tonight at eight']);
  }
  expect(relay.events.filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
  const wraps = relay.events.filter(({ kind }) => kind === GIFT_WRAP);
  // As a set, the lengths show that all wraps are equally long, and the check also fails if there
  // was no wrap.
  expect(new Set(wraps.map(({ content }) => content.length))).toEqual(new Set([5552]));
  const asked = await ann?.transport.query('wss://memory.example/', [{ ids: [prepared?.event.id ?? ''] }]);
  expect(asked).toEqual({ events: [], complete: false });
});

test('what is too long for a wrap is refused before it is sent', async () => {
  const clock = createFakeClock();
  const window = openWindow({ clock, relay: createMemoryRelay() });
  const member = publicKeyOf(participantKey(window.records, null, nowSeconds(clock)));
  window.ways.open(quietRoomLink([member], 'wss://memory.example/'), 'Notes', true);
  await clock.pass(5000);
  await expect.poll(() => window.stage.shown?.phase.at).toBe('joined');
  const { chat } = window.room().session;
  // An `a` takes one byte, so 1600 is exactly the most that QUIET_TEXT allows. The refusal of 1800
  // comes from `prepare`, before there is anything to publish.
  expect(() => chat.prepare('a'.repeat(1600))).not.toThrow();
  expect(() => chat.prepare('a'.repeat(1800))).toThrow('too long for a quiet room');
});
