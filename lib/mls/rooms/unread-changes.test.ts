import { expect, test } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import type { GroupEvent, GroupMember } from '../engine/types.ts';
import { createMemoryTurn } from '../revocation/revocation-fixture.ts';
import { followUnreadChange, unreadChangeIn } from './unread-changes.ts';

const id = (number: number) => number.toString(16).padStart(64, '0');
const [GARDEN, KITCHEN, MALLORY, BEN, PHONE] = [1, 2, 3, 4, 5].map(id) as [string, string, string, string, string];
const memberAt = (leafId: string, identity = leafId) => ({ leafId, identity }) as GroupMember;
/** Mallory is there with two devices. */
const members = [memberAt(MALLORY), memberAt(BEN), memberAt(PHONE, MALLORY)];
const garden = { id: GARDEN, members };
const kitchen = { id: KITCHEN, members };

const unread: GroupEvent = { type: 'ChangeUnread', leafId: MALLORY, epoch: 5n };
const text = (leafId: string, epoch: bigint): GroupEvent => ({ type: 'Message', leafId, epoch, body: utf8('hello') });
const change = (leafId: string): GroupEvent => ({ type: 'ChangeFollowed', leafId, epoch: 5n });

test.each([
  ['the author writes on', text(MALLORY, 5n), true],
  ['the author writes from another device', text(PHONE, 5n), true],
  ['the author makes a change that can be read', change(MALLORY), true],
  ['a text of an earlier epoch comes', text(BEN, 4n), true],
  ['this device makes a change of its own', { type: 'CommitAccepted', kind: 'Update', epoch: 6n }, true],
  ['another member writes in this epoch', text(BEN, 5n), false],
  ['this device follows another member', change(BEN), false],
] satisfies [string, GroupEvent, boolean][])(
  'an unread change is kept as long as this device hears no other person: %s',
  async (_, event, isKept) => {
    const { turn } = createMemoryTurn();
    for (const group of [garden, kitchen]) await followUnreadChange(turn, group, [unread]);
    await followUnreadChange(turn, garden, [event]);
    expect(await unreadChangeIn(turn, GARDEN)).toBe(isKept ? MALLORY : null);
    expect(await unreadChangeIn(turn, KITCHEN)).toBe(MALLORY);
  },
);

test('a group without an unread change stores nothing, and a damaged list counts as none', async () => {
  const { turn, objects } = createMemoryTurn();
  await followUnreadChange(turn, garden, [text(BEN, 5n), change(BEN)]);
  expect(objects.size).toBe(0);
  await followUnreadChange(turn, garden, [unread]);
  for (const name of objects.keys()) objects.set(name, utf8('['));
  expect(await unreadChangeIn(turn, GARDEN)).toBeNull();
});
