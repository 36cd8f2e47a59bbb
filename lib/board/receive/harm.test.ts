import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import type { NostrEvent } from '../../nostr/event.ts';
import { checkpoint } from './compact.ts';
import { drainReceiverInbox } from './drain.ts';
import { createOther, createReceiving } from './receive-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

/** Random numbers that are the same in each run. */
function createRandom(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state % below;
  };
}

test('a board goes on whatever a member sends, and shows what is on the disk', async () => {
  const ann = await createReceiving();
  const [ben, mallory] = [await createOther(21), await createOther(31)];
  const random = createRandom(7);
  const counts: Record<string, number> = {};
  for (let at = 0; at < 600; at++) {
    const honest = ben.write(`key ${at % 20}`, { at });
    expect(await ann.receive(honest)).toMatchObject({ status: 'applied' });
    if (at % 3 === 0) mallory.hear(...ben.board.edits.slice(-3));
    mallory.write(`key ${random(20)}`, ['x', at]);
    const harmful = Uint8Array.from(mallory.board.edits.at(-1) as Uint8Array);
    for (let times = random(3); times > 0; times--) harmful[random(harmful.length)] = random(256);
    const { status } = await ann.receive(mallory.sign(harmful)[0] as NostrEvent);
    counts[status] = (counts[status] ?? 0) + 1;
    if (at % 50 === 0) await drainReceiverInbox(ann.needs);
  }
  expect(Object.keys(counts)).toEqual(expect.arrayContaining(['applied', 'refused', 'staged']));
  const shown = await ann.session.turn([], async ({ doc }) => Y.encodeStateVector(doc));
  const meta = await ann.meta();

  const day = 24 * 60 * 60 * 1000;
  expect(await checkpoint(ann.session, day)).toBe(false);
  expect(await checkpoint(ann.session, 2 * day - 1)).toBe(false);
  expect(await checkpoint(ann.session, 2 * day)).toBe(true);
  expect(await ann.rows((rows) => rows.count('docUpdates'))).toBe(0);
  await ann.session.close();
  const again = await ann.open();
  const [state, stored] = await again.turn([], async ({ doc }) => [
    Y.encodeStateVector(doc),
    doc.getMap('meta').toJSON(),
  ]);
  expect(Y.decodeStateVector(state)).toEqual(Y.decodeStateVector(shown));
  expect(stored).toEqual(meta);
  await again.close();
});
