/*
 * Checks how members that keep the rules cope with one whose program does not. The forging helpers
 * put commits or texts into the world's box straight from a device's stored state, and the devices
 * then meet them in ordinary `rounds`. The tests look at three outcomes: who is still a member,
 * which texts were heard, and whom `possibleSplit` names as the cause and as unheard. Several
 * tests keep an old `stored` state, since that is what lets a device act again in an epoch that it
 * has left.
 */
import { encodeKeyPackage, signKeyPackage } from 'ts-mls/keyPackage.js';
import { signLeafNodeKeyPackage } from 'ts-mls/leafNode.js';
import { expect, test } from 'vitest';
import { randomBytes } from '../../crypto/bytes.ts';
import { signedLeafBinding } from '../formats/leaf-binding.ts';
import {
  encryptionKeyOf,
  type Forged,
  forgeCommit,
  forgeTexts,
  groupOn,
  keepForged,
  keysFor,
} from './altered-program-fixture.ts';
import { requestBinding } from './binding-request.ts';
import { Device, groupOf, membersOf, personas, type World } from './engine-fixture.ts';
import { ownLeafOf } from './leaf.ts';
import { slotOf } from './outbox.ts';
import { ADMINS_EXTENSION, adminsExtension } from './roles.ts';
import { decodeSnapshot } from './snapshot.ts';
import { suite } from './welcome-fixture.ts';

/**
 * Times here are in seconds, so `8 * DAY` moves the world's clock by 691,200.
 */
const T = 1_767_225_600;
const HOUR = 3600;
const DAY = 86_400;

type Forging = {
  readonly ann: Device;
  readonly ben: Device;
  readonly world: World;
  readonly leafIds: readonly string[];
};

/** A binding that `signer` vouches for, over the keys of another device's leaf. */
async function bindingFor(leaf: Device, signer: Device, leafId?: string): Promise<Uint8Array> {
  // The signature key is that of the device's real leaf even when another leaf id is given, so
  // such a binding is wrong in the id alone.
  const own = await leaf.read(({ ownLeafId }) => ownLeafId);
  const signatureKey = ownLeafOf(groupOn(leaf).state)?.signatureKey ?? '';
  const request = requestBinding(T, await signer.terms(), leafId ?? own, signatureKey);
  return signedLeafBinding(request.body, signer.sign(request));
}

test.each([
  ['a member removes the admin', async () => ({ proposals: [{ proposalType: 'remove', remove: { removed: 0 } }] })],
  [
    'a member makes itself an admin',
    async ({ leafIds }) => {
      const extensions = [adminsExtension(leafIds)];
      return { proposals: [{ proposalType: 'group_context_extensions', groupContextExtensions: { extensions } }] };
    },
  ],
  [
    'a member goes on as another person',
    async ({ ben, world }) => ({ identity: await bindingFor(ben, new Device(world)) }),
  ],
  [
    'a member takes the leaf id of the admin',
    async ({ ben, leafIds }) => ({ identity: await bindingFor(ben, ben, leafIds[0]) }),
  ],
  [
    'a member renews with what has run out',
    async ({ ben, world }) => {
      const identity = await bindingFor(ben, ben);
      // The clock moves after the binding is signed for T, and before `forgeCommit` reads the
      // time. The commit itself is therefore dated as current, and only the binding in it is old.
      world.now += 8 * DAY;
      return { identity };
    },
  ],
  ['a member takes the key of the admin', async ({ ann }) => ({ encryptionKey: encryptionKeyOf(ann) })],
  ['a member has a key with which no other member can agree', async () => ({ encryptionKey: new Uint8Array(32) })],
  ['a member says that it cannot read what all are', async () => ({ capabilities: { credentials: [] } })],
  [
    'a member fills the tree',
    async () => ({
      capabilities: { extensions: [ADMINS_EXTENSION, 0xf000] },
      extensions: [{ extensionType: 0xf000, extensionData: new Uint8Array(900_000) }],
    }),
  ],
] satisfies [string, (group: Forging) => Promise<Forged>][])(
  'no member follows when %s, and the next change holds',
  async (_, forged) => {
    const { world, all, leafIds, rounds } = await groupOf(4);
    const [ann, ben, cem, dan] = all as [Device, Device, Device, Device];
    await ann.remove(dan);
    // Ann's removal of Dan is still waiting when Ben's commit takes attempt 0 of the slot. She has
    // to turn his down and deposit hers again, which is why the events below show attempt 1.
    await forgeCommit(ben, world, await forged({ ann, ben, world, leafIds }));
    await rounds(ann, cem);
    const [again, held] = ann.events.filter(({ type }) => type.startsWith('Commit')).slice(-2);
    expect([again, held]).toMatchObject([{ type: 'CommitRedeposited', attempt: 1 }, { type: 'CommitAccepted' }]);
    // Dan is gone and Ann, Ben and Cem remain: Ann's change took effect, and nothing of Ben's did.
    for (const device of [ann, cem]) expect(await membersOf(device)).toEqual(personas(ann, ben, cem));
  },
);

test('a guest is not added whose package the others would refuse: the admin would be alone from then on', async () => {
  const { world, all } = await groupOf(3);
  const [ann, guest] = [all[0] as Device, new Device(world)];
  const capability = await ann.invite(guest);
  const { joining } = decodeSnapshot(guest.stored?.plaintext.slice() ?? new Uint8Array());
  if (!joining) throw new Error('The guest does not wait for a Welcome.');
  const { leafNode, ...told } = joining.keyPackage;
  const { signaturePrivateKey: key } = joining.keys;
  const { signature } = suite;
  const unable = { ...leafNode, capabilities: { ...leafNode.capabilities, credentials: [] } };
  // The leaf is signed first, because the signature of the package covers the leaf. Both
  // signatures hold, so the missing credential type is the one thing left to refuse.
  const changed = { ...told, leafNode: await signLeafNodeKeyPackage(unable, key, signature) };
  const keyPackage = encodeKeyPackage(await signKeyPackage(changed, key, signature));
  const adding = ann.step((session) => session.add(T, [{ ...capability, keyPackage }]));
  await expect(adding).rejects.toMatchObject({ code: 'NotAllowed' });
  // The unaltered package of the same guest is still accepted, so the refusal has not spoilt Ann's
  // session.
  await ann.step((session) => session.add(T, [capability]));
});

test('a member who numbers texts as they like keeps no text of others back, and can be removed', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, mallory] = all as [Device, Device, Device];
  // Numbers have to rise for each author: 1 comes after 2^40 and is dropped, while 2^64 - 1 is
  // higher and is read. Ben's text is heard after that, so the highest number of one author does
  // not hold back another.
  await forgeTexts(mallory, world, [
    [2n ** 40n, 'far ahead'],
    [1n, 'far behind'],
    [2n ** 64n - 1n, 'last of all'],
  ]);
  await ben.say('still here');
  await ann.remove(mallory);
  await rounds();
  await ann.say('without Mallory');
  await rounds(ann, ben);
  expect(ann.heard).toEqual(['far ahead', 'last of all', 'still here']);
  expect(ben.heard).toEqual(['far ahead', 'last of all', 'without Mallory']);
  expect(await membersOf(ben)).toEqual(personas(ann, ben));
});

test('a text whose key lies thousands of steps ahead is read, and the next one, too', async () => {
  const { world, all, rounds } = await groupOf(2);
  const [ann, ben] = all as [Device, Device];
  const texts = [1n, 2n].map((number) => [number, `text ${number}`] as const);
  // The first text takes the key 4096 generations on and the second the one after it, so Ann has
  // to advance the ratchet that far and then go on from there.
  await forgeTexts(ben, world, texts, 4096);
  await rounds(ann);
  expect(ann.heard).toEqual(['text 1', 'text 2']);
});

// In the first case the secrets meant for Dan are sealed to another key. In the second he can open
// his, but the public key given for the node above Mallory's leaf does not belong to it. Dan's
// leaf lies under that node too, so later secrets sealed to that key would be lost to him.
test.each<[string, (dan: Device) => Forged]>([
  ['this change', (dan) => ({ leftOut: keysFor(dan) })],
  ['the next one', () => ({ parentKey: randomBytes(32) })],
])('a member who alone could not read %s hears whose fault it is, and stays where they are', async (_, forged) => {
  const { world, all, leafIds, rounds } = await groupOf(4);
  const [ann, ben, mallory, dan] = all as [Device, Device, Device, Device];
  await forgeCommit(mallory, world, forged(dan));
  await dan.update();
  await rounds(ann, ben, dan);
  // Dan cannot follow the commit, so all three others count as unheard, and its author is named as
  // the cause.
  expect(await splitFor(dan)).toEqual({ by: leafIds[2], unheard: [0, 1, 2].map((at) => leafIds[at]) });
  expect(await dan.read(({ phase }) => phase)).toEqual({ type: 'Active' });

  // an admin removes the device that was left out, which then can come back
  await ann.remove(dan);
  await rounds(ann, ben);
  await ann.add(dan);
  await rounds(ann, ben, dan);
  await dan.say('here again');
  await rounds(dan, ann);
  expect(ann.heard).toEqual(['here again']);
});

const splitFor = (device: Device) => device.read(({ possibleSplit }) => possibleSplit);

/** Signs a change in the epoch of that state, for an attempt that comes after the change which led out of it. */
async function signLate(stored: Device['stored'], world: World, attempt: number): Promise<void> {
  // `forgeCommit` deposits at the attempt that the old state holds, which may be taken by now. The
  // second deposit puts the same envelope at the attempt asked for.
  const { envelope } = await forgeCommit({ stored }, world, {});
  world.box.depositSlot(slotOf(groupOn({ stored }).places), attempt, envelope);
}

// `leader` is the index of the member whose change takes Ann and Ben onward from the old epoch. If
// that is Mallory, Ann has heard from her there and misses only Dan; if it is Ann herself, she
// misses both.
test.each([
  ['they go on in the old epoch', 0, [2, 3]],
  ['its author has led them elsewhere', 2, [3]],
])('a member who could follow a change hears that others could not, once %s', async (_, leader, lostToAnn) => {
  const { world, all, leafIds, rounds } = await groupOf(4);
  const [ann, ben, mallory, dan] = all as [Device, Device, Device, Device];
  const { stored } = mallory;
  const forgery = await forgeCommit(mallory, world, { leftOut: [ann, ben].flatMap(keysFor) });
  keepForged(mallory, forgery);
  await rounds(mallory, dan);
  // the texts of that epoch are long read, and so many changes push out its mailbox
  world.now += 2 * HOUR;
  for (let count = 0; count < 6; count++) {
    await mallory.update();
    await rounds(mallory, dan);
  }
  // This slot belongs to the epoch before the forged commit, which holds attempt 0. Attempts 1 and
  // 2 get bytes that are no commit and a copy of the forged one. Neither shows that anybody went
  // another way, so Dan must see no split yet.
  const slot = slotOf(groupOn({ stored }).places);
  for (const [at, envelope] of [new Uint8Array(60), forgery.envelope].entries()) {
    world.box.depositSlot(slot, 1 + at, envelope);
  }
  await rounds(dan);
  expect(await splitFor(dan)).toBeNull();

  if (leader === 2) await signLate(stored, world, 3);
  else await ann.update();
  await rounds(ann, ben);
  await ben.say('all is well');
  await rounds(ben, ann, dan);
  expect(await splitFor(dan)).toEqual({ by: leafIds[leader], unheard: [leafIds[0], leafIds[1]] });
  // nor does a word of Ben's hide from Ann that Dan is gone
  expect(await splitFor(ann)).toEqual({ by: leafIds[2], unheard: lostToAnn.map((at) => leafIds[at]) });

  await ann.remove(dan);
  await rounds(ann, ben);
  await ann.add(dan);
  await rounds(ann, ben, dan);
  await ben.say('here you are');
  await rounds(ben, dan);
  // Dan has heard only the text sent after his return. Ben's earlier one belonged to an epoch that
  // Dan was not in.
  expect([dan.heard, await splitFor(dan)]).toEqual([['here you are'], null]);
});

test('a change that no member can read splits no group, and each device knows that once it has heard all others', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, mallory] = all as [Device, Device, Device];
  await forgeCommit(mallory, world, { leftOut: [ann, ben].flatMap(keysFor) });
  await rounds(ann, ben);
  await ben.say('this may come from before');
  await rounds(ben, ann);
  // Ben's text does not take him off Ann's list, since he could have written it before he met the
  // commit. The empty object only asks that Ben is told of some split.
  expect([await splitFor(ann), await splitFor(ben)]).toMatchObject([{ unheard: { length: 2 } }, {}]);
  // Ann's update opens a new epoch, and only those who stayed with her can write in it. Texts from
  // there prove what the earlier one could not.
  await ann.update();
  await rounds();
  for (const device of [ben, mallory]) await device.say('here');
  await rounds();
  expect([await splitFor(ann), await splitFor(ben)]).toEqual([null, null]);
});

test('a member makes it seem that the group is two only as long as others are silent, and one who was removed never does', async () => {
  const { world, all, leafIds, rounds } = await groupOf(4);
  const [ann, ben, mallory, cem] = all as [Device, Device, Device, Device];
  // Both states are from before Cem's removal, so each can still sign a change for the epoch that
  // the group then leaves.
  const [early, gone] = [mallory.stored, cem.stored];
  await ann.remove(cem);
  await rounds(ann, ben, mallory);
  // Attempt 0 holds the removal, so late changes go to 1, 2 and 3. Cem's counts for nothing,
  // because the accepted change took him out.
  await signLate(gone, world, 1);
  await rounds(ben);
  expect(await splitFor(ben)).toBeNull();
  await signLate(early, world, 2);
  await rounds(ben);
  expect(await splitFor(ben)).toEqual({ by: leafIds[2], unheard: [leafIds[2]] });
  await mallory.say('I am here');
  await rounds(mallory, ben);
  expect(await splitFor(ben)).toBeNull();
  // Ben has by now heard Mallory in the present epoch, so another late change from her old state
  // no longer raises doubt.
  await signLate(early, world, 3);
  await rounds(ben);
  expect(await splitFor(ben)).toBeNull();
});

test('a device that was invited twice is out after one removal, in both its places', async () => {
  const { all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  // Adding Cem again gives him a second leaf and replaces what he has stored. The first state is
  // kept so that both places can be checked after the removal.
  const { stored: first } = cem;
  await ann.add(cem);
  await rounds();
  expect(await membersOf(ben)).toEqual(personas(ann, ben, cem, cem));
  await ann.remove(cem);
  await rounds();
  expect(await membersOf(ben)).toEqual(personas(ann, ben));
  const { stored: second } = cem;
  for (const stored of [first, second]) {
    cem.stored = stored;
    await rounds(cem);
    expect(await cem.read(({ phase }) => phase)).toEqual({ type: 'Removed' });
  }
});
