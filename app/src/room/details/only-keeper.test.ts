import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { openWindow } from '../../joining/ways-in-fixture.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { onlyKeeperLine } from './only-keeper.ts';

test('the maker of a room reads what is lost with this device, unless their account has the room’s keys', async () => {
  const world = { clock: createFakeClock(), relay: createMemoryRelay() };
  const [ann, ben] = [openWindow(world), openWindow(world)];
  async function startsRoom(asks: boolean) {
    await ann.ways.start({ name: 'Choir', asks, lifetime: null }, new AbortController().signal);
    await world.clock.pass(3000);
  }
  await startsRoom(false);
  expect(onlyKeeperLine(ann.room())).toBeNull();
  ben.ways.open(ann.room().link);
  await world.clock.pass(3000);
  if (ben.stage.shown) await ben.ways.join(ben.stage.shown, { byNameAlone: false });
  const replacing = ann.stage.shown && ann.ways.replaceKey(ann.stage.shown);
  await world.clock.pass(5000);
  expect(await replacing).toBe(true);
  const lost = 'You look after this room from this device. If you lose it, nobody can remove people or end the room';
  expect(onlyKeeperLine(ann.room())).toBe(`${lost}, and no further device can be let in.`);
  expect(onlyKeeperLine(ben.room())).toBeNull();

  await startsRoom(true);
  const line = `${lost}, and nobody new can come in once everybody has been out for half a day.`;
  expect(onlyKeeperLine(ann.room())).toBe(line);
  const { access, session } = ann.room();
  const key = toHex(access?.inviterSk ?? new Uint8Array());
  saveRoomOwnerRecord(ann.records, session.roomId, session.participant, { key, members: [], removed: [] });
  expect(onlyKeeperLine(ann.room())).toBeNull();
});
