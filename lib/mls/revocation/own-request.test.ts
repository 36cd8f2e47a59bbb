/*
 * Checks how removals and the person's own journal work together in a group that Kay keeps. One
 * test hands removeDevice a plan with a request to the keeper, which has to agree with the group,
 * the device and its grants. The other shows that listing the members also notes devices in the
 * journal, and that a full journal refuses the listing.
 */
import { expect, test } from 'vitest';
import { writeMlsRoom } from '../rooms/room-list.ts';
import { activeValue, refused } from '../rooms/rooms-fixture.ts';
import { memberGrantReference, standaloneRevocationId } from './bindings.ts';
import { hasCompromisedDevice } from './compromised.ts';
import { readMembershipJournal, writeMembershipJournal } from './membership-journal.ts';
import { createOfflineGroup, plainRecord } from './offline-group-fixture.ts';
import type { RemovalPlan } from './removal.ts';
import { ann, createMemoryTurn, id, kay, lostDevice, memberWith, node, otherDevice } from './revocation-fixture.ts';

const { session } = plainRecord;
const lost = memberWith();
const kays = memberWith({ leafId: id(6), identity: kay, device: otherDevice });

/** Ann's journal, and her group, which Kay keeps. */
async function createKeptGroup() {
  const { turn } = createMemoryTurn();
  const record = { ...plainRecord, keeper: kay };
  // The keeper is known from this stored record alone; the view of the offline group holds just
  // members and a phase.
  await writeMlsRoom(turn, record);
  return { turn, record, ...createOfflineGroup(turn, ann, [lost, kays]) };
}

test('a person asks the keeper to end the leave of their own lost device, and of no other', async () => {
  const { turn, record, removals, custody } = await createKeptGroup();
  const request = { keeper: kay, device: lostDevice, sessions: [session], boxes: [node] };
  const grants = [{ node, grant: memberGrantReference(node, lostDevice) }];
  const plan: RemovalPlan = { operation: id(7), members: [lost, kays], compromised: true, grants, request };

  const others = { ...request, device: otherDevice };
  // The first four cases each spoil one thing: the keeper, the sessions, the boxes or the grant.
  // The last agrees with itself, but it names Kay's leaf and device, about which Ann may not ask.
  const cases: readonly [string, Partial<RemovalPlan>][] = [
    [lost.leafId, { request: { ...request, keeper: id(8) } }],
    [lost.leafId, { request: { ...request, sessions: [session, id(8)] } }],
    [lost.leafId, { request: { ...request, boxes: [id(8)] } }],
    [lost.leafId, { grants: [{ node, grant: memberGrantReference(node, otherDevice) }] }],
    [kays.leafId, { request: others, grants: [{ node, grant: memberGrantReference(node, otherDevice) }] }],
  ];
  for (const [leafId, changes] of cases) {
    const outcome = await removals.removeDevice(custody, session, leafId, { ...plan, ...changes });
    expect(outcome, JSON.stringify(changes)).toEqual(refused('malformed'));
  }
  // The unchanged plan passes under the same operation, so the refusals before it did not use that
  // operation up.
  expect(activeValue(await removals.removeDevice(custody, session, lost.leafId, plan))).toMatchObject({ request });

  // The member list is empty, so the answer below cannot come from finding the device there.
  const room = { session: { id: session, members: [] }, record } as never;
  expect(await hasCompromisedDevice(turn, ann, room)).toBe(true);
  const journal = await readMembershipJournal(turn);
  // Points the stored request at another device while the removal keeps its target. The check then
  // throws instead of answering true or false.
  const changed = journal.removals.map((entry) => ({ ...entry, request: others }));
  await writeMembershipJournal(turn, { ...journal, removals: changed });
  await expect(hasCompromisedDevice(turn, ann, room)).rejects.toThrow('request binding differs');
});

test('a person who looks at the members can ask the keeper about each of their other devices later', async () => {
  const { turn, removals, custody } = await createKeptGroup();
  const authority = await removals.roomRevocationAuthority(custody, session);
  expect(activeValue(authority)).toEqual({ name: 'Garden', keeper: kay });
  expect(activeValue(await removals.members(custody, session))).toEqual([lost, kays]);
  const { standalone } = await readMembershipJournal(turn);
  // Kay's device is in the list of members but not in the notes, as it belongs to another
  // identity.
  expect(standalone?.observations.map(({ operation }) => operation)).toEqual([
    standaloneRevocationId(ann, kay, lostDevice),
  ]);

  // These are 65 different devices in one session, with one home box each. That meets the bound on
  // observations, not the one on places of a device.
  const many = Array.from({ length: 65 }, (_, number) => memberWith({ leafId: id(number), device: id(number) }));
  const full = createOfflineGroup(turn, ann, many);
  expect(await full.removals.members(custody, session)).toEqual(refused('revocation-outbox-full'));
});
