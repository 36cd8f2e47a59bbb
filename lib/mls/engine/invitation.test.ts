/*
 * Plays the invitation flow between devices that share one box: issue, inspect, answer, add and
 * run out. Each test starts from `annWithGroup` and passes its own time, so expiry is tested to
 * the second. Refusals are compared by their code, and a null snapshot is the sign that a step has
 * changed nothing.
 */
import { expect, test } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { altered, Device, engine, secretOf, settle, type World } from './engine-fixture.ts';

/**
 * Times are in seconds. An invitation here runs out at T + 7 * DAY.
 */
const T = 1_767_225_600;
const DAY = 86_400;
/**
 * Compares only the kind and the code, so an error may carry more than these.
 */
const refused = (code: string) => expect.objectContaining({ kind: 'engine', code });

/**
 * Only ann founds a group. The other two share her box but are in no group yet.
 */
async function annWithGroup() {
  const world: World = { now: T, box: createMlsBox(createNodeKey(new Uint8Array(32).fill(7))) };
  const [ann, ben, cem] = [new Device(world), new Device(world), new Device(world)];
  await ann.create();
  return { world, ann, ben, cem };
}

test('an invitation is for one device of one person, as its inviter has signed it', async () => {
  const { world, ann, ben, cem } = await annWithGroup();
  const { id, invitation } = await ann.issue(ben);
  const { context } = engine.inspectAdminInvitation(T, invitation);
  expect(context).toMatchObject({
    invitationId: id,
    inviterPersona: ann.persona,
    joinerDevice: ben.platform.device,
    groupInstallation: world.box.installation,
    expiresAt: T + 7 * DAY,
  });

  // The first device is not the one invited. The second is, but expects another inviter than the
  // invitation names.
  const malformed = refused('InvitationMalformed');
  await expect(cem.accept(invitation, ann)).rejects.toEqual(malformed);
  await expect(ben.accept(invitation, cem)).rejects.toEqual(malformed);
  // Wherever the altered byte lies, the code is the same, because reading gives every failure one
  // code.
  for (const at of [20, 300, -1]) {
    expect(() => engine.inspectAdminInvitation(T, altered(invitation, at))).toThrow(malformed);
  }
  // The end is exclusive: at the very second of `expiresAt` the invitation is already refused.
  expect(() => engine.inspectAdminInvitation(T + 7 * DAY, invitation)).toThrow(malformed);
  // Introduction is the inviter's side, so the guest's own platform is refused there.
  expect(() => engine.prepareAdminInvitationIntroduction(ben.platform, T, invitation)).toThrow(malformed);
});

test('an invitation takes one answer, which only the inviter can open', async () => {
  const { ann, ben } = await annWithGroup();
  const { id, invitation } = await ann.issue(ben);
  // Two answers to the same invitation differ, since each acceptance makes new leaf keys and ids.
  const [first, second] = [await ben.accept(invitation, ann), await ben.accept(invitation, ann)];
  const take = (response: Uint8Array, now = T) =>
    ann.step((session) => session.recordInvitationResponse(now, id, response));
  // Recording an answer changes the group. Recording the same one again does not, so a repeated
  // delivery does no harm.
  expect((await take(first)).snapshot).not.toBeNull();
  expect((await take(first)).snapshot).toBeNull();
  await expect(take(second)).rejects.toEqual(refused('ResponseDiffers'));
  // Expiry is looked at before the answer is compared, so even the answer already taken is refused
  // now.
  await expect(take(first, T + 7 * DAY)).rejects.toEqual(refused('InvitationMalformed'));

  const introduction = engine.prepareAdminInvitationIntroduction(ann.platform, T, invitation);
  expect(introduction.ecdhRequest.peer).toBe(ben.platform.rendezvousKey);
  const { info } = await introduction.openCapability(secretOf(ann, ben), first);
  expect(info).toMatchObject({ identity: ben.persona, device: ben.platform.device, route: { expiresAt: T + 7 * DAY } });
  const malformed = refused('ResponseMalformed');
  await expect(introduction.openCapability(secretOf(ben, ann), first)).rejects.toEqual(malformed);
  await expect(introduction.openCapability(secretOf(ann, ben), altered(first, 30))).rejects.toEqual(malformed);
});

test('invitations go when they have run out, and a guest is pending until the Welcome is on its way', async () => {
  const { world, ann, ben, cem } = await annWithGroup();
  const { id } = await ann.issue(cem);
  await ann.add(ben);
  await ann.say('before he is in');
  // The text waits while the commit that adds the guest is pending: only the commit is in the
  // outbox. He hears the text all the same once he is in.
  expect(await ann.read(({ outbox }) => outbox.map(({ destination }) => destination.type))).toEqual(['CommitSlot']);
  await settle([ann], world, 1);
  expect(await ann.read(({ members }) => members.find(({ own }) => !own))).toMatchObject({ pending: false });
  await settle([ben], world, 2);
  expect([ben.heard, await ben.read(({ phase }) => phase.type)]).toEqual([['before he is in'], 'Active']);

  const issued = () => ann.read((session) => session.issuedInvitation(id));
  expect(await issued()).not.toBeNull();
  // One second before the end nothing is dropped. At the end itself the invitation is gone.
  expect((await ann.step((session) => session.tick(T + 7 * DAY - 1))).snapshot).toBeNull();
  await ann.step((session) => session.tick(T + 7 * DAY));
  expect(await issued()).toBeNull();
});

test('a home server tells its installation', async () => {
  const { world } = await annWithGroup();
  const body = world.box.capabilities();
  expect(engine.parseCapabilities(body)).toBe(world.box.installation);
  // Another version, a body one byte short, and an empty one.
  for (const wrong of [body.with(0, 2), body.slice(1), new Uint8Array()]) {
    expect(() => engine.parseCapabilities(wrong)).toThrow(refused('CapabilitiesMalformed'));
  }
});
