import { expect, test } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { deriveEpoch } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createKeptKeys } from './kept-keys.ts';

const roomId = 'ab'.repeat(32);
const secretOf = (epoch: number) => new Uint8Array(32).fill(epoch);

test('a key that the room has left stays for as long as something is kept under it, whichever window knows of it', async () => {
  const [clock, store] = [createFakeClock(), personInMemory()];
  const approved = createApprovedRooms({ store, clock, lock: async (_name, work) => work() });
  const leftAt = nowSeconds(clock);
  const scopeOf = (epoch: number) => ({ ...deriveEpoch({ epoch, secret: secretOf(epoch) }), leftAt });
  const said = [1, 3].map((epoch) => scopeOf(epoch).id);
  const archives = {
    conversationsUnder: (_: string, d: string) => (said.includes(d) ? [{ kind: KINDS.CHAT, d }] : []),
  };
  const visit = () => createKeptKeys({ store, clock, approved, archives }, roomId, undefined);
  const keptAt = (epoch: number, ...left: readonly number[]) => ({
    epoch,
    secret: secretOf(epoch),
    past: [],
    removed: [],
    members: [],
    left: left.map(scopeOf),
  });
  const ids = () => visit().epoch?.left.map(({ id }) => id);

  const [one, other] = [visit(), visit()];
  await one.moved(keptAt(3, 1, 2));
  expect(ids()).toEqual([scopeOf(1).id]);
  await other.moved(keptAt(4, 3));
  expect(ids()).toEqual(said);
  expect(visit().epoch?.left[0]?.key).toEqual(scopeOf(1).key);
});
