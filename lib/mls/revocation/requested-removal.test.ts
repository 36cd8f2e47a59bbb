/*
 * Plays through a keeper's removal of a device after a request was approved, from the block on
 * writing to the refusal to let the device back in. `createKeptGroup` sets up a group of three,
 * and its `agree` writes the approved prompt straight into the keeper's membership journal, as no
 * request travels here. The removal driver then works from that journal. The second test uses the
 * same setup with a device that is not the sender's.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { readMlsRoom, writeMlsRoom } from '../rooms/room-list.ts';
import { activeValue, approve, createWorld, refused } from '../rooms/rooms-fixture.ts';
import { keeperRemovalId, removalGrantReference, standaloneRevocationId } from './bindings.ts';
import { readMembershipJournal, writeMembershipJournal } from './membership-journal.ts';
import { createRemovals } from './removals.ts';
import { id, WEEK } from './revocation-fixture.ts';

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

/** Kay keeps a group with Ann and Ben. */
async function createKeptGroup() {
  const world = createWorld();
  const { now, newPerson, add } = world;
  const { homeBox } = world.box;
  const [kay, ann, ben] = [await newPerson(), await newPerson(), await newPerson()];
  await kay.create();
  // Each guest is added and both sides run a round before the next one, so the second addition
  // starts from a group that the first has joined.
  for (const guest of [ann, ben]) {
    activeValue(await add(kay, guest));
    await kay.round();
    await guest.round();
  }
  const { persona, session, coordinator, driver: rooms } = kay;
  const removals = createRemovals({ coordinator, rooms, now });

  /** Kay agrees to what a member has asked: to take one device off the home server, and out of the group if it is the member's. */
  async function agree(sender: string, device: string) {
    // The operation is derived from whatever sender and device are given, without a look at who
    // owns the device. That lets a test approve a false claim.
    const operation = standaloneRevocationId(sender, persona, device);
    const at = now();
    const asked = { sender, keeper: persona, device, sessions: [session], boxes: [homeBox] };
    const { members } = await kay.view();
    // Both the device and the identity must match. When Ann names Ben's device, no member matches,
    // `rooms` stays empty, and the approval covers the grant alone.
    const leaves = members.filter((member) => member.device === device && member.identity === sender);
    const grantId = 'cd'.repeat(16);
    const grant = {
      node: homeBox,
      box: { eventUrl: boxEventsUrl(fromHex(homeBox)), routeId: 'home' },
      grantId,
      reference: removalGrantReference(homeBox, grantId),
      active: id(11),
      revocation: id(12),
      rooms: [],
    };
    const rooms = leaves.map((member) => ({
      session,
      name: 'Garden',
      rendezvousKey: kay.rendezvousKey,
      operation: keeperRemovalId(operation, session, member.leafId),
      action: 'remove' as const,
      member,
    }));
    const prompt = {
      operation,
      receivedAt: at,
      request: { ...asked, createdAt: at, expiration: at + WEEK },
      state: 'approved' as const,
      approval: { approvedAt: at, grants: [grant], rooms },
    };
    const written = await coordinator.transact(
      persona,
      async (turn) => {
        // `approvedPlan` demands that the room's keeper is the persona, so the room record is
        // written in the same transaction as the approval it belongs to.
        await writeMlsRoom(turn, { ...(await readMlsRoom(turn, session)), keeper: persona });
        const inbox = { keeper: persona, checkedAt: at, seen: [], prompts: [prompt] };
        await writeMembershipJournal(turn, { ...(await readMembershipJournal(turn)), inbox });
      },
      () => true,
    );
    expect(written.state).toBe('active');
    return { operation, grant: grant.reference };
  }
  return { ...world, kay, ann, ben, removals, agree, at: () => [kay.custody(), session] as const };
}

test('a keeper removes a lost device as agreed, though its finder renews its place, and lets it in nowhere again', async () => {
  const { kay, ann, ben, removals, agree, at, now, add } = await createKeptGroup();
  const leafId = await ann.leafId();
  const { operation, grant } = await agree(ann.persona, ann.device);
  const hold = refused('compromised-removal');
  // The approval alone is enough to stop the keeper from writing, before any removal has begun.
  expect(await kay.say('Ann has lost her device', id(1))).toEqual(hold);

  // The leaf id was read before this update, yet the removal below still finds the leaf by it.
  activeValue(await ann.driver.update(ann.custody(), ann.session, now() + WEEK / 2, approve));
  for (const each of [ann, kay]) await each.round();
  // Neither pair has an approved room: the first names an unknown request with the right leaf, the
  // second the right request with Ben's leaf.
  for (const [request, leaf] of [
    [id(2), leafId],
    [operation, await ben.leafId()],
  ] as const) {
    expect(await removals.removeRequestedDevice(...at(), request, leaf)).toEqual(refused('unapproved-request'));
  }
  const removal = activeValue(await removals.removeRequestedDevice(...at(), operation, leafId));
  expect(removal).toMatchObject({ target: leafId, compromised: true, grants: [{ grant, state: 'Pending' }] });

  activeValue(await removals.driveRemoval(...at(), removal.operation));
  // One drive does not lift the hold. It takes the keeper's round and a second drive before the
  // removal counts as committed.
  expect(await kay.say('Ann has lost her device', id(1))).toEqual(hold);
  await kay.round();
  activeValue(await removals.driveRemoval(...at(), removal.operation));
  // Asking again with the same request and leaf is not refused, but answers with the state of the
  // removal.
  expect(activeValue(await removals.removeRequestedDevice(...at(), operation, leafId))).toMatchObject({
    mls: 'Committed',
  });
  activeValue(await kay.say('Ann has lost her device', id(1)));
  for (const each of [kay, ann, ben]) await each.round();
  // Ben hears the text once, so the two refused attempts under the same message id left nothing
  // behind. Ann's device is out and hears nothing.
  expect([await ben.heard(), await ann.heard()]).toEqual([['Ann has lost her device'], []]);
  expect(await add(kay, ann)).toEqual(refused('compromised-device-admission'));
});

test('a member who calls another one’s device their own lost one does not keep the group from writing', async () => {
  const { kay, ann, ben, removals, agree, at } = await createKeptGroup();
  const { operation } = await agree(ann.persona, ben.device);
  activeValue(await kay.say('still here'));
  const leafId = await ben.leafId();
  // The prompt is approved but lists no room for Ben's leaf, so the plan is refused.
  expect(await removals.removeRequestedDevice(...at(), operation, leafId)).toEqual(refused('unapproved-request'));
});
