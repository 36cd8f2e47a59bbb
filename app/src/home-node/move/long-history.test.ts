import { expect, test, vi } from 'vitest';
import { createLivedInRoom, MINUTE } from '../../../../testing/lived-in-room.ts';
import { roomOnRelay } from '../people-on-node-fixture.ts';

// no event here is forged, and checking thousands of signatures takes longer than all else
vi.mock('../../../../lib/crypto/nostr-keys.ts', async (original) => ({
  ...(await original<object>()),
  verifyDigest: () => true,
}));

test('a room with 2,000 messages moves with every one of them', async () => {
  const { clock, node, publicRelay, ann, join } = await roomOnRelay();
  const ben = await join(3);
  const secret = ann.room().access?.secret as Uint8Array;
  const { roomId, talk } = createLivedInRoom('wss://relay.example/', { secret, members: 10, clock });
  const said = await talk(2000, 10 * MINUTE, 'See you on Saturday');
  for (const event of said) publicRelay.take(event);
  await clock.pass(20_000);
  await ann.movesRoom();
  await ben.settles();
  const held = node.rooms.get(roomId)?.events;
  expect(said.filter(({ id }) => !held?.has(id)).length).toBe(0);
  expect([ann, ben].map((each) => each.isOnNode())).toEqual([true, true]);
  for (const each of [ann, ben]) expect(each.texts()).toContain('See you on Saturday');
});
