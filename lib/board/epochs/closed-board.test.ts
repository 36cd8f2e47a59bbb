import { beforeEach, expect, test, vi } from 'vitest';
import { closeBoard } from '../keeper/close.ts';
import { A, B, createKeeperDevice } from '../keeper/keeper-fixture.ts';
import type { BoardRelays } from '../ports.ts';
import { keepClosed } from './closed-board.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

// the session in which the board has ended goes on listening here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** Ann has closed her board, and has it open for reading. One of its two relays is gone for good. */
async function createClosedBoard() {
  const ann = await createKeeperDevice();
  const { session, needs, run } = await ann.open();
  expect(await run(closeBoard({ ...needs, flush: async () => {} }))).toMatchObject({ status: 'ended' });
  let asked = 0;
  const relays: BoardRelays = {
    ...ann.ports,
    storedAt: (address) => (filters, take, signal) => {
      if (address === A) return Promise.resolve({ queried: [A], eosed: [], unavailable: [A] });
      asked += 1;
      return ann.ports.storedAt(address)(filters, take, signal);
    },
  };
  return {
    clock: ann.clock,
    held: ann.relay(B).held,
    keep: () => keepClosed({ ...needs, session, relays }),
    asked: () => asked,
  };
}

test('a relay that is gone for good does not have the others asked for a closed board each minute', async () => {
  const { clock, held, keep, asked } = await createClosedBoard();
  const before = [...held.keys()];
  held.clear();
  keep();
  for (let hour = 0; hour < 3; hour++) await clock.pass(HOUR_MS);
  expect([...held.keys()].filter((id) => before.includes(id))).not.toEqual([]);
  expect(asked()).toBeLessThan(10);
});

test('nothing of a board comes back to its relays once they need not tell any longer that it has closed', async () => {
  const { clock, held, keep, asked } = await createClosedBoard();
  held.clear();
  clock.setBack(-100 * DAY_MS);
  keep();
  await clock.pass(HOUR_MS);
  expect([...held.keys()]).toEqual([]);
  expect(asked()).toBe(0);
});
