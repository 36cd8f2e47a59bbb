import { beforeEach, expect, test, vi } from 'vitest';
import { changeKey, createBoard, keep, namesOn, stand, write } from './kept-board-fixture.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

// there are no other threads here
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/** Ann keeps the board from a laptop and a desktop. */
async function createWithDesktop() {
  const { world, ann: laptop, carl } = await createBoard();
  const desktop = await world.addDevice(1, 12);
  await keep(desktop);
  desktop.open();
  await world.clock.pass(5 * MINUTE_MS);
  return { ...world, laptop, desktop, carl };
}

test.each([
  [0, false],
  [2, false],
  [2, true],
])(
  'the keeper’s laptop gets what her desktop wrote while it was off, although relays have lost that, after %i changes of key, also with a third computer (%s)',
  async (changes, hasThird) => {
    const { clock, relays, addDevice, laptop, desktop } = await createWithDesktop();
    laptop.kill();
    void write(desktop, 'Tea on Sunday');
    if (hasThird) {
      const third = await addDevice(1, 13);
      await keep(third);
      third.open();
    }
    await clock.pass(5 * MINUTE_MS);
    for (let change = 0; change < changes; change++) {
      void changeKey(desktop, { kind: 'replace-link' });
      await clock.pass(5 * MINUTE_MS);
    }
    desktop.kill();
    for (const relay of relays) relay.forget();
    laptop.open();
    await clock.pass(10 * MINUTE_MS);
    desktop.open();
    for (let day = 0; day < 3; day++) {
      await clock.pass(15 * MINUTE_MS);
      await clock.sleep(DAY_MS);
    }
    await clock.pass(15 * MINUTE_MS);
    expect(namesOn(laptop)).toBe('Tea on Sunday');
  },
  100_000,
);

test('a member who only reads stays when the key is changed on a computer that was off while they came, although relays have lost their note', async () => {
  const { clock, relays, addDevice, laptop, desktop } = await createWithDesktop();
  desktop.kill();
  const eve = await addDevice(5, 51);
  eve.open();
  await clock.pass(5 * MINUTE_MS);
  eve.kill();
  for (const relay of relays) relay.forget();
  for (let day = 0; day < 2; day++) {
    await clock.pass(5 * MINUTE_MS);
    await clock.sleep(DAY_MS);
  }
  await clock.pass(5 * MINUTE_MS);
  laptop.kill();
  desktop.open();
  await clock.pass(5 * MINUTE_MS);
  void changeKey(desktop, { kind: 'replace-link' });
  await clock.pass(5 * MINUTE_MS);
  eve.open();
  await clock.pass(10 * MINUTE_MS);
  expect(await stand(eve)).toMatchObject({ counters: { currentEpoch: 1 }, ended: undefined });
});
