import { expect, test } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupEvent } from '../engine/types.ts';
import { followUnreadChange, unreadChangeIn } from './unread-changes.ts';

const id = (number: number) => number.toString(16).padStart(64, '0');
const [GARDEN, KITCHEN, MALLORY, BEN] = [1, 2, 3, 4].map(id) as [string, string, string, string];
const unread: GroupEvent = { type: 'ChangeUnread', leafId: MALLORY, epoch: 5n };
const text = (leafId: string, epoch: bigint): GroupEvent => ({ type: 'Message', leafId, epoch, body: utf8('hello') });

function createTurn() {
  const objects = new Map<string, Uint8Array>();
  return {
    objects,
    readVault: async (name: string) => objects.get(name) ?? null,
    putVault: async (name: string, plain: Uint8Array) => void objects.set(name, plain),
  } as unknown as PersonaTransaction & { readonly objects: Map<string, Uint8Array> };
}

test.each([
  ['the author writes on', [text(MALLORY, 5n)], false, true],
  ['a text of an earlier epoch comes', [text(BEN, 4n)], false, true],
  ['this device makes a change of its own', [{ type: 'CommitAccepted', kind: 'Update', epoch: 6n }], false, true],
  ['another member writes in this epoch', [text(BEN, 5n)], false, false],
  ['this device follows a later change', [], true, false],
] satisfies [string, GroupEvent[], boolean, boolean][])(
  'an unread change is kept as long as nobody else was heard: %s',
  async (_, events, hasFollowed, isKept) => {
    const turn = createTurn();
    for (const group of [GARDEN, KITCHEN]) await followUnreadChange(turn, group, [unread], false);
    await followUnreadChange(turn, GARDEN, events, hasFollowed);
    expect(await unreadChangeIn(turn, GARDEN)).toBe(isKept ? MALLORY : null);
    expect(await unreadChangeIn(turn, KITCHEN)).toBe(MALLORY);
  },
);

test('a group without an unread change stores nothing, and a damaged list counts as none', async () => {
  const turn = createTurn();
  await followUnreadChange(turn, GARDEN, [text(BEN, 5n)], true);
  expect(turn.objects.size).toBe(0);
  await followUnreadChange(turn, GARDEN, [unread], false);
  for (const name of turn.objects.keys()) turn.objects.set(name, utf8('['));
  expect(await unreadChangeIn(turn, GARDEN)).toBeNull();
});
