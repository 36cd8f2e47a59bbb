/*
 * Drives removals through whole groups of people, from the plan to the moment the other device
 * learns that it is out. Most cases follow one path: a plan is recorded, driveRemoval hands the
 * change to the group, a round carries it to the others, and a second driveRemoval notes the
 * result. That order matters, because a removal stays Pending until a later drive finds the leaf
 * gone. The last two cases replace the group's answer or fill the journal to reach the limits.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { activeValue, createWorld, refused } from '../rooms/rooms-fixture.ts';
import type { RemovalPlan } from './removal.ts';
import { createRemovals } from './removals.ts';
import { id, node } from './revocation-fixture.ts';

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Ann's group, in which Ben has lost his device. */
async function createGroup() {
  const world = createWorld();
  const [ann, ben] = [await world.newPerson(), await world.newPerson()];
  await ann.create();
  activeValue(await world.add(ann, ben));
  await ann.round();
  await ben.round();
  const removals = createRemovals({ coordinator: ann.coordinator, rooms: ann.driver, now: world.now });
  const { members } = await ann.view();
  const plan: RemovalPlan = { operation: id(1), members, compromised: true, grants: [{ node, grant: id(2) }] };
  // A function rather than a fixed pair, so that custody is asked for anew at each call.
  const at = () => [ann.custody(), ann.session] as const;
  return { ...world, ann, ben, removals, plan, at };
}

test('a removal goes on after the program has ended, until the group has other keys', async () => {
  const { ann, ben, removals, plan, at, now } = await createGroup();
  const leafId = await ben.leafId();
  // The same plan under the same operation counts once: the second call gets the entry of the
  // first.
  for (let times = 0; times < 2; times++) {
    expect(activeValue(await removals.removeDevice(...at(), leafId, plan))).toMatchObject({ mls: 'Pending' });
  }
  // The operation is known already, but the target differs, and so do the terms.
  expect(await removals.removeDevice(...at(), await ann.leafId(), plan)).toEqual(refused('replay'));
  // Nobody is listed as seen, while the group still has Ben's leaf. The refusal stores nothing, so
  // id(3) is free to be used again below.
  expect(await removals.removePerson(...at(), ben.persona, { ...plan, operation: id(3), members: [] })).toEqual(
    refused('replay'),
  );
  // One more than the 64 grants that a removal can hold.
  const many = Array.from({ length: 65 }, (_, number) => ({ node, grant: id(number) }));
  const tooMuch = { ...plan, operation: id(3), grants: many };
  expect(await removals.removeDevice(...at(), leafId, tooMuch)).toEqual(refused('malformed'));

  const sent = activeValue(await removals.driveRemoval(...at(), plan.operation));
  expect(sent).toMatchObject({ membership: { mls: 'Pending', attempts: 1 }, step: { outbound: [{}] } });

  // A second set of removals over the same custody shares nothing with the first but what is
  // stored.
  const { coordinator, driver, custody } = ann.openWindow();
  const later = createRemovals({ coordinator, rooms: driver, now });
  const drive = async () => activeValue(await later.driveRemoval(custody(), ann.session, plan.operation));
  // The first change is still undecided, so this drive sends nothing and the count stays at 1.
  expect(await drive()).toMatchObject({ membership: { mls: 'Pending', attempts: 1 }, step: null });
  await ann.round();
  // The round has taken the leaf out of the group, so the drive only notes it and makes no second
  // attempt.
  expect(await drive()).toMatchObject({ membership: { mls: 'Committed', attempts: 1 }, step: null });
  await ben.round();
  expect((await ben.view()).phase).toEqual({ type: 'Removed' });

  const grants = [{ grant: id(2), state: 'Revoked' }] as const;
  activeValue(await later.setRemovalGrants(custody(), ann.session, plan.operation, grants));
  // Asked of the first instance, which sees what the second one wrote because both read the
  // journal. The grant was named without its node, and the node is still there.
  const [seen] = activeValue(await removals.membership(...at()));
  expect(seen).toMatchObject({ target: leafId, compromised: true, mls: 'Committed', grants: [{ node, ...grants[0] }] });
});

test('a member writes nothing in a group that a stranger may read with a lost device, until that device is out', async () => {
  const { ann, ben, removals, plan, at, add, newPerson } = await createGroup();
  const hold = refused('compromised-removal');
  const leafId = await ben.leafId();
  // A removal that is not marked as compromised holds nobody back, as the next message shows.
  activeValue(await removals.removeDevice(...at(), leafId, { ...plan, operation: id(4), compromised: false }));
  activeValue(await ann.say('all is well', id(5)));
  await ann.round();
  // The same leaf under another operation, id(1), and this time compromised. From here on
  // messages, invitations and changes of role are refused.
  activeValue(await removals.removeDevice(...at(), leafId, plan));
  expect(await ann.say('Ben has lost his device', id(6))).toEqual(hold);
  expect(await add(ann, await newPerson())).toEqual(hold);
  const commitment = (await ann.view()).adminRoles?.adminSetCommitment ?? '';
  expect(await ann.driver.changeAdminRole(...at(), leafId, true, commitment)).toEqual(hold);

  // Sending the change is not enough. The hold lasts until the round has brought it into the
  // group.
  activeValue(await removals.driveRemoval(...at(), plan.operation));
  expect(await ann.say('Ben has lost his device', id(6))).toEqual(hold);
  await ann.round();
  activeValue(await removals.driveRemoval(...at(), plan.operation));
  // The same message under the same id was refused twice before, and neither refusal used the id
  // up.
  expect(activeValue(await ann.say('Ben has lost his device', id(6)))).toMatchObject({ outcome: { type: 'Accepted' } });
  await ann.round();
  await ben.round();
  // Ben's device has only what was said before the compromised removal was recorded.
  expect(await ben.heard()).toEqual(['all is well']);
});

test('a removed member’s device does not take the others for removed', async () => {
  const { ann, ben, add, newPerson, plan, now } = await createGroup();
  const cem = await newPerson();
  activeValue(await add(ann, cem));
  for (const each of [ann, cem, ben]) await each.round();
  const { members } = await ben.view();
  const removals = createRemovals({ coordinator: ben.coordinator, rooms: ben.driver, now });
  const at = () => [ben.custody(), ben.session] as const;
  activeValue(await removals.removeDevice(...at(), await cem.leafId(), { ...plan, members }));
  // Ann takes out Ben, who had himself planned to remove Cem. Without the check of the phase in
  // driveRemoval, Ben's device could find no leaf of Cem and note the removal as Committed.
  activeValue(await ann.driver.removeAdminInvitationMember(ann.custody(), ann.session, await ben.leafId()));
  await ann.round();
  await ben.round();
  expect(await removals.driveRemoval(...at(), plan.operation)).toEqual(refused('not-joined'));
});

test('a removal that the group refuses is not tried again before the person says so', async () => {
  const { ann, ben, plan, at, now } = await createGroup();
  let refusal = refused('engine:TooLarge');
  const removeAdminInvitationMember = vi.fn(async () => refusal as never);
  const rooms = { read: ann.driver.read, removeAdminInvitationMember };
  const removals = createRemovals({ coordinator: ann.coordinator, rooms, now });
  const drive = async () => removals.driveRemoval(...at(), plan.operation);
  // Nothing has been recorded yet, so the drive ends before it asks the group, and the count of
  // calls below starts at zero.
  expect(await drive()).toEqual(refused('unknown-removal'));
  activeValue(await removals.removePerson(...at(), ben.persona, plan));

  const failed = { membership: { mls: 'Failed', failure: 'TooLarge', attempts: 1 } };
  // The first drive fails and the second only reports that failure, which is why the group is
  // asked once.
  for (let times = 0; times < 2; times++) expect(activeValue(await drive())).toMatchObject(failed);
  expect(removeAdminInvitationMember).toHaveBeenCalledTimes(1);
  // The retry makes it Pending again and clears the failure, but the one attempt stays counted.
  activeValue(await removals.retryRemoval(...at(), plan.operation));

  // neither says that the removal itself is at fault
  refusal = refused('admin-required');
  expect(await drive()).toEqual(refusal);
  refusal = refused('engine:CommitPending');
  expect(activeValue(await drive())).toMatchObject({ membership: { mls: 'Pending', failure: null, attempts: 1 } });
});

test('there is room for another removal as soon as one has ended', async () => {
  const { ann, ben, removals, plan, at, newPerson, add } = await createGroup();
  const cem = await newPerson();
  activeValue(await add(ann, cem));
  await ann.round();
  await cem.round();
  const { members } = await ann.view();
  // Without grants, and with the credential unchanged, a removal is settled as soon as the group's
  // part is Committed.
  const remove = async (person: typeof ben, number: number) =>
    removals.removeDevice(...at(), await person.leafId(), { ...plan, members, operation: id(number), grants: [] });

  // All 64 name the same leaf. They are separate entries because their operations differ.
  for (let number = 1; number <= 64; number++) activeValue(await remove(ben, number));
  expect(await remove(cem, 65)).toEqual(refused('membership-full'));
  activeValue(await removals.driveRemoval(...at(), id(7)));
  await ann.round();
  // Only the seventh is noted as Committed. The other 63 stay Pending although Ben's leaf is gone,
  // since nobody has driven them.
  activeValue(await removals.driveRemoval(...at(), id(7)));
  expect(activeValue(await remove(cem, 65))).toMatchObject({ mls: 'Pending' });
  // The seventh gave way to the new one: 63 and 1.
  expect(activeValue(await removals.membership(...at()))).toHaveLength(64);
});
