import { encodeKeyPackage, signKeyPackage } from 'ts-mls/keyPackage.js';
import { signLeafNodeKeyPackage } from 'ts-mls/leafNode.js';
import { expect, test } from 'vitest';
import { randomBytes } from '../../crypto/bytes.ts';
import { signedLeafBinding } from '../formats/leaf-binding.ts';
import { encryptionKeyOf, type Forged, forgeCommit, forgeTexts, groupOn } from './altered-program-fixture.ts';
import { requestBinding } from './binding-request.ts';
import { Device, groupOf, membersOf, personas, type World } from './engine-fixture.ts';
import { ownLeafOf } from './leaf.ts';
import { ADMINS_EXTENSION, adminsExtension } from './roles.ts';
import { decodeSnapshot } from './snapshot.ts';
import { suite } from './welcome-fixture.ts';

const T = 1_767_225_600;
const DAY = 86_400;

type Forging = {
  readonly ann: Device;
  readonly ben: Device;
  readonly world: World;
  readonly leafIds: readonly string[];
};

/** A binding that `signer` vouches for, over the keys of another device's leaf. */
async function bindingFor(leaf: Device, signer: Device, leafId?: string): Promise<Uint8Array> {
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
    await forgeCommit(ben, world, await forged({ ann, ben, world, leafIds }));
    await rounds(ann, cem);
    const [again, held] = ann.events.filter(({ type }) => type.startsWith('Commit')).slice(-2);
    expect([again, held]).toMatchObject([{ type: 'CommitRedeposited', attempt: 1 }, { type: 'CommitAccepted' }]);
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
  const changed = { ...told, leafNode: await signLeafNodeKeyPackage(unable, key, signature) };
  const keyPackage = encodeKeyPackage(await signKeyPackage(changed, key, signature));
  const adding = ann.step((session) => session.add(T, [{ ...capability, keyPackage }]));
  await expect(adding).rejects.toMatchObject({ code: 'NotAllowed' });
  await ann.step((session) => session.add(T, [capability]));
});

test('a member who numbers texts as they like keeps no text of others back, and can be removed', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, mallory] = all as [Device, Device, Device];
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
  await forgeTexts(ben, world, texts, 4096);
  await rounds(ann);
  expect(ann.heard).toEqual(['text 1', 'text 2']);
});

test.each<[string, (dan: Device) => Forged]>([
  ['this change', (dan) => ({ leftOut: encryptionKeyOf(dan) })],
  ['the next one', () => ({ parentKey: randomBytes(32) })],
])('a member who alone could not read %s hears whose fault it is, and stays where they are', async (_, forged) => {
  const { world, all, rounds } = await groupOf(4);
  const [ann, ben, mallory, dan] = all as [Device, Device, Device, Device];
  const leafId = await mallory.read(({ ownLeafId }) => ownLeafId);
  const unreadBy = ({ events }: Device) => events.filter(({ type }) => type === 'ChangeUnread');
  await forgeCommit(mallory, world, forged(dan));
  await dan.update();
  await rounds(ann, ben, dan);
  expect([ann, ben].map(unreadBy)).toEqual([[], []]);
  expect(unreadBy(dan)).toEqual([{ type: 'ChangeUnread', leafId, epoch: 1n }]);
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

test('a device that was invited twice is out after one removal, in both its places', async () => {
  const { all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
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
