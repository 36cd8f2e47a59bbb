import { beforeEach, expect, test, vi } from 'vitest';
import { changeKey, createBoard, keep, stand } from './kept-board-fixture.ts';
import type { Device } from './serve-board-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here, and programs are killed
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/** Asks to close the board, as the keeper's press does. */
async function close(ann: Device, at: number): Promise<void> {
  const person = await ann.rows(async (rows) => (await rows.get('boards'))?.creator ?? '');
  void ann.session()?.turn([], async ({ save }) => save({ closeRequested: { person, at, discardUnsent: false } }));
  ann.lookAgain();
}

test('a member who was away reads that the board has closed, although all relays have lost that', async () => {
  const { world, ann, ben, carl } = await createBoard();
  const { clock, relays } = world;
  await clock.pass(MINUTE_MS);
  ben.kill();
  await close(ann, Math.floor(clock.nowMs() / 1000));
  await clock.pass(MINUTE_MS);
  expect((await stand(carl)).ended).toMatchObject({ kind: 'closed' });
  for (const relay of relays) relay.forget();

  ben.open();
  await clock.pass(10 * MINUTE_MS);
  expect((await stand(ben)).ended).toBeUndefined();
  // another member looks at what is left of the board
  carl.kill();
  carl.open();
  await clock.pass(10 * MINUTE_MS);
  expect((await stand(ben)).ended).toMatchObject({ kind: 'closed' });
});

/** The steps from the keeper's press on: nothing is sent after 30 of them, and all relays have the event after 48. */
test.each([2, 6, 18, 30, 36, 48])(
  'a board closes for all members or for none, when its keeper shuts the lid after %i steps and changes the key elsewhere',
  async (steps) => {
    const { world, ann, ben, carl, dora } = await createBoard();
    const { clock } = world;
    const desktop = await world.addDevice(1, 12);
    await keep(desktop);
    desktop.open();
    await clock.pass(MINUTE_MS);

    ann.killAfter(steps);
    await close(ann, Math.floor(clock.nowMs() / 1000));
    await clock.pass(MINUTE_MS);
    if (ann.isOn()) ann.kill();
    const isClosed = (await stand(ben)).ended !== undefined;
    if (!isClosed) void changeKey(desktop, { kind: 'replace-link' });
    await clock.pass(3 * MINUTE_MS);
    await clock.sleep(3 * DAY_MS);
    ann.open();
    // the program works in between, and others have nothing left to wait for
    for (let minute = 0; minute < 20; minute++) await clock.pass(MINUTE_MS);

    const devices = await Promise.all([ann, desktop, ben, carl, dora].map(stand));
    expect(new Set(devices.map(({ ended }) => ended?.kind))).toEqual(new Set([isClosed ? 'closed' : undefined]));
    if (isClosed) return;
    expect(devices.map(({ counters }) => counters?.currentEpoch)).toEqual(devices.map(() => 1));
    expect(devices[0]?.counters?.closeRequested ?? null).toBeNull();
  },
  100_000,
);
