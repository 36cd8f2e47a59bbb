/*
 * Plays groups through from pairing to reading, with the ceremonies run on the fixture's world and
 * its clock. Each step is a separate `run`, which hands the work a ceremony of its own, so what
 * one step leaves for the next is in storage or in the values passed on. A person must pair first,
 * because the `routeId` from that is what groups, rounds and packages are addressed by. The clock
 * is moved in milliseconds, while lifetimes and expiry are in seconds.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fromUtf8 } from '../../../lib/crypto/bytes.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { groupsOf } from './ceremonies/ceremony.ts';
import { createGroup } from './ceremonies/create.ts';
import { protectedSnapshot, queueText, updateLeaf } from './ceremonies/in-group.ts';
import { acceptInvitation, issueInvitation, ownDetails, useResponse } from './ceremonies/invite.ts';
import { nodeHealth } from './ceremonies/node-health.ts';
import { registerPackage } from './ceremonies/register-package.ts';
import { runRound } from './ceremonies/round.ts';
import { createGroupsWorld, ORIGIN, RELAYS } from './groups-fixture.ts';
import { HOLDS, TOLD } from './groups-texts.ts';

const HOUR = 3600;
const DAY = 24 * HOUR;

beforeEach(() => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
});

type World = ReturnType<typeof createGroupsWorld>;
type Person = Awaited<ReturnType<World['newPerson']>>;

/**
 * Resumes the link on the relays before it pairs, both in one `run`, since `link` belongs to that
 * ceremony.
 */
const pair = ({ pairingCode }: World, { run }: Person) =>
  run(async ({ link }) => {
    await link.resume(RELAYS);
    return (await link.pair(pairingCode())).routeId;
  });

/**
 * Sorted by text, so a comparison says which messages are there and how often, but not in what
 * order they came: "received hi" stands before "sent hello" whoever wrote first.
 */
const textsIn = async (person: Person, session: string) => {
  const { history } = await person.run((ceremony) => protectedSnapshot(ceremony, session));
  return history.map(({ direction, body }) => `${direction} ${fromUtf8(body)}`).sort();
};

/** Ann alone, with a group. */
async function withGroup() {
  const world = createGroupsWorld();
  const ann = await world.newPerson();
  const routeId = await pair(world, ann);
  const group = { routeId, name: 'Garden', lifetimeSeconds: 7 * DAY };
  const session = await ann.run((ceremony) => createGroup(ceremony, group));
  return { world, ann, routeId, session };
}

test('Ann makes a group and brings Ben in, whose node’s keeper she is, and both read what the other has written', async () => {
  const world = createGroupsWorld();
  const [ann, ben] = [await world.newPerson(), await world.newPerson()];
  const [annRoute, benRoute] = [await pair(world, ann), await pair(world, ben)];
  const group = { routeId: annRoute, name: ' Garden ', lifetimeSeconds: 7 * DAY };
  const session = await ann.run((ceremony) => createGroup(ceremony, group));
  expect(await ann.run(groupsOf)).toMatchObject([{ session, name: 'Garden', hasJoined: false }]);
  expect(await ann.run((ceremony) => runRound(ceremony, session, annRoute))).toMatchObject({ phase: 'Active' });

  const details = await ben.run((ceremony) => ownDetails(ceremony, benRoute));
  const target = { ...details, expiresAt: world.now() + 6 * HOUR };
  const { authorization } = await ann.run((ceremony) => issueInvitation(ceremony, session, target));
  const offer = { routeId: benRoute, authorization, inviter: ann.persona, name: 'Garden' };
  const accepted = await ben.run((ceremony) => acceptInvitation(ceremony, offer));
  const bytes = { authorization, response: accepted.response };
  // One response is used three times, in this order: recorded, then turned into a registration
  // request, then added with the receipt that registering gave. The last step cannot be written
  // without the one before it.
  await ann.run((ceremony) => useResponse(ceremony, session, bytes, { type: 'record' }));
  const asked = await ann.run((ceremony) => useResponse(ceremony, session, bytes, { type: 'registration-request' }));
  if (asked.type !== 'registration-request') throw new Error(asked.type);
  const receipt = await ann.run((ceremony) => registerPackage(ceremony, annRoute, asked.registrationRequest));
  await ann.run((ceremony) => useResponse(ceremony, session, bytes, { type: 'add', receipt }));

  const rounds = async () => {
    await ann.run((ceremony) => runRound(ceremony, session, annRoute));
    await ben.run((ceremony) => runRound(ceremony, accepted.session, benRoute));
  };
  await rounds();
  await ann.run((ceremony) => queueText(ceremony, session, 'hello'));
  await ben.run((ceremony) => queueText(ceremony, accepted.session, 'hi'));
  // Twice, because Ann's turn comes first: Ben's 'hi' leaves in his turn of the first pass, so she
  // can only fetch it in the second.
  await rounds();
  await rounds();
  expect(await textsIn(ann, session)).toEqual(['received hi', 'sent hello']);
  expect(await textsIn(ben, accepted.session)).toEqual(['received hello', 'sent hi']);
});

test('what cannot be done says why, and leaves nothing behind', async () => {
  const world = createGroupsWorld();
  const [ann, cem] = [await world.newPerson(), await world.newPerson({ hasChild: false })];
  const [routeId, other] = [await pair(world, ann), await pair(world, cem)];
  const create = ({ run }: Person, group: Partial<Parameters<typeof createGroup>[1]>) =>
    run((ceremony) => createGroup(ceremony, { routeId, name: 'Garden', lifetimeSeconds: 7 * DAY, ...group }));

  await expect(create(ann, { name: ' ' })).rejects.toThrow(HOLDS.newGroup);
  await expect(create(ann, { lifetimeSeconds: 31 * DAY })).rejects.toThrow(HOLDS.newGroup);
  await expect(create(cem, { routeId: other })).rejects.toThrow(HOLDS.noChild);
  ann.world.says = 'deny';
  await expect(create(ann, {})).rejects.toThrow('permission was not approved');
  ann.world.says = 'approve';
  await world.clock.pass(DAY * 1000);
  // 30 days get past the check that stops 31, but after a day has gone by they no longer fit, and
  // the sentence is another one.
  await expect(create(ann, { lifetimeSeconds: 30 * DAY })).rejects.toThrow(HOLDS.lifetime);
  // None of Ann's four refused attempts may leave a saved group.
  expect(await ann.run(groupsOf)).toEqual([]);
  await expect(ann.run((ceremony) => runRound(ceremony, 'a'.repeat(64), routeId))).rejects.toThrow(HOLDS.noRoom);
});

test('a text that may or may not have been stored goes out once when it is sent again', async () => {
  expectWarning('the witness could not be reached');
  const { world, ann, session } = await withGroup();
  const say = ({ run }: Pick<Person, 'run'>) => run((ceremony) => queueText(ceremony, session, 'hello'));
  // From here the sender cannot learn whether the text was stored, so `queueText` reports it as
  // unconfirmed instead of as failed.
  world.line.isLost = true;
  await expect(say(ann)).rejects.toThrow(HOLDS.unconfirmed);
  world.line.isLost = false;
  // Sends the same text from a newly opened dialog, and the history must still hold one entry: the
  // repeat settles the open attempt instead of adding to it.
  await say(ann.openDialog());
  expect(await textsIn(ann, session)).toEqual(['sent hello']);
  // this one is another
  await say(ann);
  expect(await textsIn(ann, session)).toEqual(['sent hello', 'sent hello']);
});

test('an operation ends with its dialog, and the next one can go on', async () => {
  const { ann, routeId, session } = await withGroup();
  const dialog = createLife();
  const closed = ann.openDialog(dialog).run(async (ceremony) => {
    // Not awaited yet, so that the dialog closes while the round is under way.
    const round = runRound(ceremony, session, routeId);
    await dialog.close();
    return round;
  });
  await expect(closed).rejects.toThrow(TOLD.interrupted);
  expect(await ann.run((ceremony) => runRound(ceremony, session, routeId))).toMatchObject({ phase: 'Active' });
});

test('after five weeks away a device reads what is stored, and writes again once it has signed an update', async () => {
  const { world, ann, routeId, session } = await withGroup();
  await ann.run((ceremony) => queueText(ceremony, session, 'hello'));
  await world.clock.pass(35 * DAY * 1000);
  // Reading still works though the group's seven days are long over. Writing is refused until the
  // update has been signed and a round has run.
  expect(await textsIn(ann, session)).toEqual(['sent hello']);
  const say = () => ann.run((ceremony) => queueText(ceremony, session, 'back again'));
  await expect(say()).rejects.toThrow();
  await ann.run((ceremony) => updateLeaf(ceremony, session));
  await ann.run((ceremony) => runRound(ceremony, session, routeId));
  await say();
  expect(await textsIn(ann, session)).toEqual(['sent back again', 'sent hello']);
});

test('a device whose credential was made while the clock was ahead writes again after an update', async () => {
  const { world, ann, routeId, session } = await withGroup();
  const { vault } = ann.groups.custody;
  // A negative step back puts the clock 20 days ahead, so the renewed credential is dated in the
  // future once the clock is set right again. After the 8 days that pass below, its date still
  // lies 12 days ahead, and the group's seven days are over.
  world.clock.setBack(-20 * DAY * 1000);
  const renewed = await vault.renew(vault.context(ORIGIN, ann.persona, ann.life), ann.signer);
  expect(renewed.ok).toBe(true);
  world.clock.setBack(20 * DAY * 1000);
  await world.clock.pass(8 * DAY * 1000);
  await expect(ann.run((ceremony) => queueText(ceremony, session, 'late'))).rejects.toThrow();
  await ann.run((ceremony) => updateLeaf(ceremony, session));
  await ann.run((ceremony) => runRound(ceremony, session, routeId));
  await ann.run((ceremony) => queueText(ceremony, session, 'here again'));
  expect(await textsIn(ann, session)).toEqual(['sent here again']);
});

test('a person learns what is missing between their device and the home server of a group', async () => {
  const { world, ann, routeId, session } = await withGroup();
  const health = ({ run }: Pick<Person, 'run'> = ann, of = session) =>
    run((ceremony) => nodeHealth(ceremony, routeId, of));
  expect(await health()).toEqual({ deviceReady: true, capabilitiesState: 'ok', installationMatches: true });
  // For a session that is not saved, the answer stops at the room and says nothing about the home
  // server.
  expect(await health(ann, 'a'.repeat(64))).toEqual({ deviceReady: true, savedRoomReady: false });

  const answer = vi.spyOn(world.box, 'capabilities');
  // The first answer can be read but belongs to another installation; the second, a single byte,
  // cannot be read at all. The spy stays in place for the rest of the test.
  answer.mockReturnValue(Uint8Array.of(1, ...new Uint8Array(32)));
  expect(await health()).toMatchObject({ installationMatches: false });
  answer.mockReturnValue(Uint8Array.of(2));
  expect(await health()).toMatchObject({ state: 'held', nodeAuthentication: { state: 'malformed' } });

  await world.clock.pass(31 * DAY * 1000);
  // The malformed answer is still in place, yet only the expiry is reported: a device that is not
  // ready gets no word on the home server.
  expect(await health()).toEqual({ deviceReady: false, refusal: 'expired' });
});

test('an extension hands out the key as well, which no other takes the place of while a group goes by it', async () => {
  const world = createGroupsWorld();
  const ann = await world.newPerson({ hasExtension: true });
  const routeId = await pair(world, ann);
  // Child 1 replaces child 0 freely, as no group exists yet. The group is then made with child 1,
  // so asking for 2 is refused, and the message names the child that must stay.
  const provision = (index: number) => ann.run((ceremony) => ceremony.provision(index));
  expect(await provision(0)).toMatchObject({ identity: ann.persona, index: 0 });
  await provision(1);
  await ann.run((ceremony) => createGroup(ceremony, { routeId, name: 'Garden', lifetimeSeconds: 7 * DAY }));
  await expect(provision(2)).rejects.toThrow('need rendezvous child 1');
});
