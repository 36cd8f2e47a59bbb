import { expect, test } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import type { GroupEvent } from '../engine/types.ts';
import { createMemoryTurn } from '../revocation/revocation-fixture.ts';
import { followUnreadChange, unreadChangeIn } from './unread-changes.ts';

const id = (number: number) => number.toString(16).padStart(64, '0');
const [GARDEN, KITCHEN, MALLORY, BEN] = [1, 2, 3, 4].map(id) as [string, string, string, string];
const unread: GroupEvent = { type: 'ChangeUnread', leafId: MALLORY, epoch: 5n };
const text = (leafId: string, epoch: bigint): GroupEvent => ({ type: 'Message', leafId, epoch, body: utf8('hello') });

test.each([
  ['the author writes on', [text(MALLORY, 5n)], false, true],
  ['a text of an earlier epoch comes', [text(BEN, 4n)], false, true],
  ['this device makes a change of its own', [{ type: 'CommitAccepted', kind: 'Update', epoch: 6n }], false, true],
  ['another member writes in this epoch', [text(BEN, 5n)], false, false],
  ['this device follows a later change', [], true, false],
] satisfies [string, GroupEvent[], boolean, boolean][])(
  'an unread change is kept as long as this device hears no other member: %s',
  async (_, events, hasFollowed, isKept) => {
    const { turn } = createMemoryTurn();
    for (const group of [GARDEN, KITCHEN]) await followUnreadChange(turn, group, [unread], false);
    await followUnreadChange(turn, GARDEN, events, hasFollowed);
    expect(await unreadChangeIn(turn, GARDEN)).toBe(isKept ? MALLORY : null);
    expect(await unreadChangeIn(turn, KITCHEN)).toBe(MALLORY);
  },
);

test('a group without an unread change stores nothing, and a damaged list counts as none', async () => {
  const { turn, objects } = createMemoryTurn();
  await followUnreadChange(turn, GARDEN, [text(BEN, 5n)], true);
  expect(objects.size).toBe(0);
  await followUnreadChange(turn, GARDEN, [unread], false);
  for (const name of objects.keys()) objects.set(name, utf8('['));
  expect(await unreadChangeIn(turn, GARDEN)).toBeNull();
});
