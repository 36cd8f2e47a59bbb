import { beforeEach, expect, test, vi } from 'vitest';
import { fromUtf8 } from '../../crypto/bytes.ts';
import type { GroupEvent } from '../engine/types.ts';
import { createMemoryTurn } from '../revocation/revocation-fixture.ts';
import { formerMembersOf, noteFormerMembers } from './former-members.ts';
import type { MlsRoomRecord } from './room-record.ts';
import { activeValue, createWorld, refused } from './rooms-fixture.ts';

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Ann’s group with Ben and Cem in it. */
async function createGroup() {
  const world = createWorld();
  const [ann, ben, cem] = [await world.newPerson(), await world.newPerson(), await world.newPerson()];
  await ann.create();
  for (const guest of [ben, cem]) {
    activeValue(await world.add(ann, guest));
    for (const each of [ann, ben, cem]) if (each.session) await each.round();
  }
  return { ...world, ann, ben, cem };
}

type Person = Awaited<ReturnType<typeof createGroup>>['ann'];

const authorsFor = async (reader: Person) =>
  (await reader.view()).history.map(({ author, body }) => [fromUtf8(body), author]).sort();

test('messages keep their authors when a member has left, for the others and for the former member', async () => {
  const { ann, ben, cem } = await createGroup();
  for (const [each, text] of [
    [ann, 'from Ann'],
    [cem, 'from Cem'],
  ] as const) {
    activeValue(await each.say(text));
    await each.round();
  }
  for (const each of [ann, ben, cem]) await each.round();
  const authors = [
    ['from Ann', ann.persona],
    ['from Cem', cem.persona],
  ];
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await cem.leafId()));
  for (const each of [ann, ben, cem]) await each.round();
  expect((await ben.view()).members).toHaveLength(2);
  expect((await cem.view()).members).toEqual([]);
  for (const each of [ann, ben, cem]) expect(await authorsFor(each)).toEqual(authors);
});

test('an admin who lets in and removes thousands of devices takes no names from other groups', async () => {
  const id = (number: number) => number.toString(16).padStart(64, '0');
  const { turn } = createMemoryTurn();
  const remove = (session: string, from: number, count: number) => {
    const leave = (_: unknown, at: number): GroupEvent => ({
      type: 'MemberRemoved',
      leafId: id(from + at),
      identity: session,
    });
    return noteFormerMembers(
      turn,
      { session, history: [] } as unknown as MlsRoomRecord,
      Array.from({ length: count }, leave),
    );
  };
  const [garden, kitchen] = [id(1), id(2)];
  await remove(garden, 0, 3);
  for (const from of [0, 900, 1800]) await remove(kitchen, from, 900);
  await remove(garden, 3, 1);
  expect([...(await formerMembersOf(turn, garden)).keys()]).toEqual([0, 1, 2, 3].map(id));
  expect((await formerMembersOf(turn, kitchen)).has(id(2699))).toBe(true);
});

test('a device that has missed a change goes on once an admin has removed it and invited it again', async () => {
  const { ann, ben, cem, add, box } = await createGroup();
  const { generation, watch } = activeValue(await ben.driver.driverState(ben.custody(), ben.session));
  const slot = watch.find(({ kind }) => kind === 'CommitSlot')?.mailbox ?? '';
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await cem.leafId()));
  await ann.round();
  const filled = box.slotStatus(slot, 0).value;
  if (filled.state !== 'filled') throw new Error(filled.state);
  const { homeBox, installation } = box;
  const lost = { type: 'slot', attempt: 0, status: 'Expired', receipt: filled.signedReceipt } as const;
  activeValue(await ben.driver.drive(ben.custody(), ben.session, { generation, homeBox, installation }, lost));
  expect((await ben.view()).phase).toEqual({ type: 'NeedsRecovery', reason: 'Gap' });

  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await ben.leafId()));
  await ann.round();
  activeValue(await add(ann, ben));
  await ann.round();
  await ben.round();
  activeValue(await ann.say('welcome back'));
  await ann.round();
  await ben.round();
  expect(await ben.heard()).toEqual(['welcome back']);
});

test('a person renames a group for themselves, and finds the one that an invitation has led into', async () => {
  const { ann, ben, cem } = await createGroup();
  activeValue(await ben.driver.rename(ben.custody(), ben.session, 'Ann’s garden'));
  expect([(await ben.view()).name, (await ann.view()).name]).toEqual(['Ann’s garden', 'Garden']);
  for (const name of ['', 'x'.repeat(121)]) {
    expect(await ben.driver.rename(ben.custody(), ben.session, name)).toEqual(refused('malformed'));
  }
  expect(await ben.driver.rename(ben.custody(), cem.session, 'Garden')).toEqual({ state: 'unknown' });
  const groupIds = [ann, ben].map(async ({ driver, custody, session }) =>
    activeValue(await driver.groupId(custody(), session)),
  );
  expect(await groupIds[1]).toBe(await groupIds[0]);

  const operation = (await ben.view()).join?.operation ?? '';
  expect(activeValue(await ben.driver.findJoin(ben.custody(), operation))).toBe(ben.session);
  expect(activeValue(await cem.driver.findJoin(cem.custody(), operation))).toBeNull();
  const otherKey = { ...ben.custody(), rendezvousKey: ann.rendezvousKey };
  expect(await ben.driver.findJoin(otherKey, operation)).toEqual(refused('stale-device'));
  expect(await ben.driver.join()).toEqual(refused('wrong-profile'));
});
