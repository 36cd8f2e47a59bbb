import { expect, test, vi } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { deriveEpoch } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createKeptKeys } from './kept-keys.ts';

const roomId = 'ab'.repeat(32);
const secretOf = (epoch: number) => new Uint8Array(32).fill(epoch);

test('what was written under a key leaves the archive when the key is not kept any more', async () => {
  const [clock, store, forgetEpochs] = [createFakeClock(), personInMemory(), vi.fn(async () => {})];
  const approved = createApprovedRooms({ store, clock, lock: async (_name, work) => work() });
  const visit = () => createKeptKeys({ store, clock, approved, archives: { forgetEpochs } }, roomId, undefined);
  const keptAt = (epoch: number, ...past: readonly number[]) => ({
    epoch,
    secret: secretOf(epoch),
    past: past.map((left) => ({ epoch: left, secret: secretOf(left), leftAt: nowSeconds(clock) })),
    removed: [],
    members: [],
  });

  const first = visit();
  await first.moved(keptAt(1));
  await first.moved(keptAt(2, 1));
  // another key of that number counts in the end
  await first.moved({ ...keptAt(2, 1), secret: secretOf(9) });
  expect(forgetEpochs).not.toHaveBeenCalled();
  await visit().moved({ ...keptAt(3), past: [{ epoch: 2, secret: secretOf(9), leftAt: nowSeconds(clock) }] });
  const { id } = deriveEpoch({ epoch: 1, secret: secretOf(1) });
  expect(forgetEpochs.mock.calls).toEqual([[roomId, [id]]]);
});
