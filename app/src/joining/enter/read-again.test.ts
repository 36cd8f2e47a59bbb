import { expect, test, vi } from 'vitest';
import { createWorld } from '../../../../lib/session/session-fixture.ts';
import { createDevice } from './device-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const DAY_MS = 86_400_000;

test('a member who comes back after two changes of the key can always read what they have found', async () => {
  const world = createWorld();
  const { clock } = world;
  const [ann, ben] = [createDevice(world, 'Ann', { keepsRoom: true }), createDevice(world, 'Ben')];
  const { session, comes } = ann.opens();
  await comes();
  await ben.opens().comes();
  async function changesKey(): Promise<void> {
    await session.rekey({ removed: [] });
    await clock.pass(5000);
  }

  await changesKey();
  await ben.endsAll();
  await session.chat.send('Spring');
  await clock.pass(5000);
  await changesKey();
  await clock.sleep(40 * DAY_MS);
  await changesKey();
  for (const visit of ['the first', 'the second']) {
    const texts = (await ben.reads()).map(({ text }) => text);
    expect(texts, `on ${visit} visit`).toEqual(['Spring']);
  }
});
