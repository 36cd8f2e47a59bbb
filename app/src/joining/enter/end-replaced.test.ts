import { expect, test } from 'vitest';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { KEY_REPLACED } from '../../records/approved-rooms.ts';
import { retireRotatedAccess } from '../../records/rotated-rooms.ts';
import { openWindow } from '../ways-in-fixture.ts';

const ANN = 'a'.repeat(64);

test('a key that one window replaces is given up in the others, and they follow the new one', async () => {
  const clock = createFakeClock();
  const world = { clock, relay: createMemoryRelay() };
  const device = createMemoryStore();
  const [one, other] = [openWindow(world, { device, persona: ANN }), openWindow(world, { device, persona: ANN })];
  await one.ways.start({ name: 'Choir', asks: false, lifetime: null }, new AbortController().signal);
  await clock.pass(3000);
  const room = one.stage.shown;
  if (!room?.access || !room.joined) throw new Error('The room did not open.');
  const { roomId } = room.access;
  const { participant } = room.joined.session;
  /** As the engine tells the other windows. */
  const changed = (name: string) =>
    other.window.dispatchEvent(Object.assign(new Event('storage'), { key: `quendle.account.${ANN}.${name}` }));
  const tellOther = async () => {
    changed(`quendle.rotated-room.v1.${roomId}.${participant}`);
    await clock.pass(3000);
    return [other.stage.shown?.phase.at, other.said.at(-1)];
  };

  other.ways.openSaved(roomId);
  await clock.pass(3000);
  changed(`quendle.room.${roomId}`);
  expect(other.stage.shown?.phase.at).toBe('joined');
  const replacing = one.ways.replaceKey(room);
  await clock.pass(3000);
  expect(await replacing).toBe(true);
  expect(await tellOther()).toEqual([undefined, KEY_REPLACED]);

  other.said.length = 0;
  other.ways.openSaved(roomId);
  await clock.pass(3000);
  // the record changes with each new key
  expect(await tellOther()).toEqual(['joined', undefined]);
  retireRotatedAccess(one.records, roomId, participant);
  expect(await tellOther()).toEqual([undefined, KEY_REPLACED]);
});
