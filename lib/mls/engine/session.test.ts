import { type Capabilities, type CiphersuiteImpl, createCommit, type Extension, type Proposal } from 'ts-mls';
import { getCiphersuiteFromName } from 'ts-mls/crypto/ciphersuite.js';
import { getCiphersuiteImpl } from 'ts-mls/crypto/getCiphersuiteImpl.js';
import { encodeKeyPackage, signKeyPackage } from 'ts-mls/keyPackage.js';
import { signLeafNodeKeyPackage } from 'ts-mls/leafNode.js';
import { expect, test } from 'vitest';
import { createNodeKey } from '../../../testing/box.ts';
import { createMlsBox } from '../../../testing/mls-box.ts';
import { toHex } from '../../crypto/bytes.ts';
import { signedLeafBinding } from '../formats/leaf-binding.ts';
import { requestBinding } from './binding-request.ts';
import { altered, Device, engine, settle, type World } from './engine-fixture.ts';
import type { Group } from './group.ts';
import { ownLeafOf } from './leaf.ts';
import { envelopeOf } from './mls.ts';
import { slotOf } from './outbox.ts';
import { ADMINS_EXTENSION, adminsExtension } from './roles.ts';
import { decodeSnapshot } from './snapshot.ts';
import { withNumber } from './texts.ts';
import type { Delivery } from './types.ts';
import { numberBytes } from './witness-messages.ts';

const T = 1_767_225_600;
const DAY = 86_400;
const refused = (code: string) => expect.objectContaining({ kind: 'engine', code });

const newWorld = (): World => ({ now: T, box: createMlsBox(createNodeKey(new Uint8Array(32).fill(7))) });

/** Ann has made the group and is its admin, and the others are in. */
async function groupOf(size: 2 | 3 | 4) {
  const world = newWorld();
  const all = Array.from({ length: size }, () => new Device(world));
  const [ann, ...others] = all as [Device, ...Device[]];
  await ann.create();
  await ann.add(...others);
  await settle(all, world, 1);
  const leafIds = await Promise.all(all.map((device) => device.read(({ ownLeafId }) => ownLeafId)));
  return { world, all, leafIds, rounds: (...who: readonly Device[]) => settle(who.length ? who : all, world) };
}

const membersOf = (device: Device) => device.read(({ members }) => members.map(({ identity }) => identity).sort());
const personas = (...devices: readonly Device[]) => devices.map(({ persona }) => persona).sort();
const changesOf = ({ events }: Device) => events.filter(({ type }) => type.startsWith('Commit'));

test('a removed member reads nothing that was written after, not even before the others heard of the removal', async () => {
  const { all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  await ben.say('for all');
  await rounds(ben, cem);
  await ann.remove(cem);
  await ann.say('without Cem');
  await rounds();
  await ben.say('nor here');
  await rounds();
  expect([ann.heard, ben.heard, cem.heard]).toEqual([['for all', 'nor here'], ['without Cem'], ['for all']]);
  expect(await cem.read(({ phase }) => phase)).toEqual({ type: 'Removed' });
  await expect(cem.say('still there?')).rejects.toEqual(refused('NotActive'));
});

test('a removed member can no longer write, though their old keys still open old mailboxes', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  const { stored } = cem;
  await ben.say('before I go');
  await ann.remove(cem);
  await rounds(ann, ben, cem);
  cem.stored = stored;
  const sendFromBefore = async (text: string) => {
    await cem.say(text);
    for (const { recordId, mailbox, envelope } of await cem.read(({ outbox }) => outbox)) {
      world.box.deposit(mailbox, envelope);
      await cem.step((session) => session.outboundDelivered([recordId]));
    }
  };
  await sendFromBefore('written as it happened');
  await rounds(ann, ben);
  world.now += 2 * DAY;
  await sendFromBefore('still here');
  await rounds(ann, ben);
  expect(ann.heard).toEqual(['before I go', 'written as it happened']);
  expect(ben.heard).toEqual(['written as it happened']);
});

test('a home server sees no name by which it could tell a group from others', async () => {
  const { all } = await groupOf(3);
  const [ann] = all as [Device];
  const sent = async () => (await ann.read(({ outbox }) => outbox)).map(({ envelope }) => toHex(envelope)).join(' ');
  const groupId = await ann.read((session) => session.groupId);
  await ann.say('hello');
  const text = await sent();
  await ann.update();
  for (const envelopes of [text, await sent()]) {
    expect(envelopes).not.toBe('');
    expect(envelopes).not.toContain(groupId);
  }
});

test('a change that the home server has lost goes out again', async () => {
  const { all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  await ann.remove(cem);
  const [commit] = await ann.read(({ outbox }) => outbox);
  await ann.step((session) => session.outboundDelivered([commit?.recordId ?? '']));
  await ann.say('without Cem');
  await rounds(ann, ben);
  expect([await membersOf(ben), ben.heard]).toEqual([personas(ann, ben), ['without Cem']]);
});

test('a newcomer gets in late, however the group has changed before', async () => {
  const { world, all, rounds } = await groupOf(4);
  const [ann, , , dan] = all as [Device, Device, Device, Device];
  const [eve, fay, gus] = [new Device(world), new Device(world), new Device(world)];
  await ann.add(eve);
  await rounds(...all, eve);
  await ann.remove(dan);
  await rounds(...all, eve);
  // Fay takes Dan’s place, and of the nodes above her Eve renews only the highest
  await ann.add(fay);
  await rounds(...all, eve, fay);
  await eve.update();
  await rounds(...all, eve, fay);
  await ann.add(gus);
  await rounds(...all, eve, fay, gus);
  await gus.say('hello');
  await rounds(...all, eve, fay, gus);
  expect([ann, eve, fay].map(({ heard }) => heard)).toEqual([['hello'], ['hello'], ['hello']]);
});

test('two admins change the group at once: both changes hold, or the second says that it was done already', async () => {
  const { world, all, leafIds, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  await ann.setAdmins(() => leafIds.slice(0, 2));
  await rounds();
  const [dan, eve] = [new Device(world), new Device(world)];
  await ann.add(dan);
  await ben.add(eve);
  await expect(ben.remove(cem)).rejects.toEqual(refused('CommitPending'));
  await rounds(...all, dan, eve);
  for (const device of [...all, dan, eve]) expect(await membersOf(device)).toEqual(personas(...all, dan, eve));

  await ann.remove(cem);
  await ben.remove(cem);
  await rounds(...all, dan, eve);
  expect(changesOf(ann).at(-1)).toMatchObject({ type: 'CommitAccepted', kind: 'Remove' });
  expect(changesOf(ben).at(-1)).toEqual({ type: 'CommitDropped', kind: 'Remove', leafIds: [] });
  expect(await membersOf(eve)).toEqual(personas(ann, ben, dan, eve));
});

test('a group keeps an admin, and only admins change who is in', async () => {
  const { all, leafIds, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  const notAllowed = refused('NotAllowed');
  await expect(ben.remove(cem)).rejects.toEqual(notAllowed);
  await expect(ben.setAdmins((admins) => [...admins, leafIds[1] as string])).rejects.toEqual(notAllowed);
  await expect(ben.issue(cem)).rejects.toEqual(notAllowed);
  for (const admins of [[], ['ab'.repeat(32)]]) await expect(ann.setAdmins(() => admins)).rejects.toEqual(notAllowed);

  await ann.setAdmins(() => [leafIds[1] as string]);
  await rounds();
  await ben.remove(ann);
  await rounds();
  const roles = await ben.read((session) => session.getCurrentAdminRolesV1());
  expect(roles).toMatchObject({ adminLeafIds: [leafIds[1]], ownIsAdmin: true, epoch: 3n });
  expect(await membersOf(cem)).toEqual(personas(ben, cem));
});

type Forging = {
  readonly ann: Device;
  readonly ben: Device;
  readonly world: World;
  readonly leafIds: readonly string[];
};
type Forged = {
  readonly proposals?: Proposal[];
  readonly identity?: Uint8Array;
  readonly capabilities?: Partial<Capabilities>;
  readonly extensions?: Extension[];
  /** The key with which others encrypt for this leaf from then on. */
  readonly encryptionKey?: Uint8Array;
};

/** What an altered engine could send. The commit is right in itself. */
async function forge(device: Device, world: World, forged: Forged): Promise<void> {
  const { proposals = [], identity, capabilities, extensions, encryptionKey } = forged;
  const { state, places, attempt } = groupOn(device);
  const at = 2 * state.privatePath.leafIndex;
  const node = state.ratchetTree[at];
  if (node?.nodeType !== 'leaf') throw new Error('This device has no leaf.');
  const { leaf } = node;
  const credential = identity ? ({ credentialType: 'basic', identity } as const) : leaf.credential;
  const told = { capabilities: { ...leaf.capabilities, ...capabilities }, extensions: extensions ?? leaf.extensions };
  state.ratchetTree[at] = { nodeType: 'leaf', leaf: { ...leaf, ...told, credential } };
  const cipherSuite = await suiteThatGives(encryptionKey);
  const options = { extraProposals: proposals, authenticatedData: numberBytes(BigInt(world.now)) };
  const { commit } = await createCommit({ state, cipherSuite }, options);
  world.box.depositSlot(slotOf(places), attempt, envelopeOf(commit));
}

function groupOn(device: Device): Group {
  const { group } = decodeSnapshot(device.stored?.plaintext.slice() ?? new Uint8Array());
  if (!group) throw new Error('This device is in no group.');
  return group;
}

/** The first key that a commit makes is that of its author's leaf. */
async function suiteThatGives(key?: Uint8Array): Promise<CiphersuiteImpl> {
  const suite = await getCiphersuiteImpl(getCiphersuiteFromName('MLS_128_DHKEMX25519_AES128GCM_SHA256_Ed25519'));
  const { hpke } = suite;
  let isFirst = true;
  const deriveKeyPair = async (secret: Uint8Array) => {
    const pair = await hpke.deriveKeyPair(secret);
    if (!key || !isFirst) return pair;
    isFirst = false;
    return { ...pair, publicKey: await hpke.importPublicKey(key) };
  };
  return { ...suite, hpke: { ...hpke, deriveKeyPair } };
}

const encryptionKeyOf = (device: Device): Uint8Array => {
  const { state } = groupOn(device);
  const node = state.ratchetTree[2 * state.privatePath.leafIndex];
  return node?.nodeType === 'leaf' ? node.leaf.hpkePublicKey : new Uint8Array();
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
  ['a member has a key with which nobody can agree', async () => ({ encryptionKey: new Uint8Array(32) })],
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
    await forge(ben, world, await forged({ ann, ben, world, leafIds }));
    await rounds(ann, cem);
    const [again, held] = changesOf(ann).slice(-2);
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
  const { signature } = await suiteThatGives();
  const unable = { ...leafNode, capabilities: { ...leafNode.capabilities, credentials: [] } };
  const changed = { ...told, leafNode: await signLeafNodeKeyPackage(unable, key, signature) };
  const keyPackage = encodeKeyPackage(await signKeyPackage(changed, key, signature));
  const adding = ann.step((session) => session.add(T, [{ ...capability, keyPackage }]));
  await expect(adding).rejects.toEqual(refused('NotAllowed'));
  await ann.step((session) => session.add(T, [capability]));
});

test('members can read messages weeks later, and one whose binding has run out keeps no guest from joining', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  await ben.say('before the holidays');
  await rounds(ben);
  world.now += 35 * DAY;
  await rounds();
  expect([ann.heard, cem.heard]).toEqual([['before the holidays'], ['before the holidays']]);
  expect(await ann.read((session) => session.updateRequired(world.now))).toBe(true);
  await ann.update();
  await rounds();
  expect(await ann.read((session) => session.updateRequired(world.now))).toBe(false);

  const dan = new Device(world);
  await ann.add(dan);
  await rounds(...all, dan);
  await dan.say('hello');
  await rounds(...all, dan);
  expect([ann, ben, cem].map(({ heard }) => heard.at(-1))).toEqual(['hello', 'hello', 'hello']);
});

test('a full mailbox holds up nobody else, and gets the rest once it has been read', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben, cem] = all as [Device, Device, Device];
  const texts = Array.from({ length: 9 }, (_, number) => `text ${number}`);
  for (const text of texts) await ann.say(text);
  world.box.capacity = 4;
  await settle([ann, cem, ann, cem, ann, cem], world, 1);
  expect([ben.heard, cem.heard]).toEqual([[], texts]);
  // the texts that still wait are for Ben, in an epoch of their own
  await ann.update();
  await rounds();
  await rounds();
  expect(ben.heard).toEqual(texts);
  expect(await ann.read(({ outbox }) => outbox)).toEqual([]);
});

test('each number of a device counts once, and none that is older than all that can wait', () => {
  const first = withNumber(undefined, 5);
  const later = first && withNumber(first, 1000);
  if (!later) throw new Error('A new number was refused.');
  const count = (number: number) => withNumber(later, number) !== null;
  expect([1000, 999, 489, 488, 5, 1001].map(count)).toEqual([false, true, true, false, false, true]);
  const again = withNumber(later, 999);
  expect(again && withNumber(again, 999)).toBeNull();
});

test('the answer of a home server counts only with its signature, for this slot and this envelope', async () => {
  const { world, all } = await groupOf(2);
  const [ann, ben] = all as [Device, Device];
  await ann.update();
  const [record] = await ann.read(({ outbox }) => outbox);
  if (record?.destination.type !== 'CommitSlot') throw new Error('The commit is not in the outbox.');
  const { mailbox, envelope } = record;
  const { signedReceipt: receipt } = world.box.depositSlot(mailbox, 0, envelope).value;
  const other = world.box.depositSlot('ab'.repeat(32), 0, envelope).value.signedReceipt;
  const from = { homeBox: world.box.homeBox, installation: world.box.installation };
  const take = (given: Partial<Delivery>) =>
    ben.step((session) => session.process(T, { mailbox, envelope, receipt, ...from, ...given }));

  const invalid = refused('ReceiptInvalid');
  for (const wrong of [receipt.slice(0, -1), altered(receipt, -1), altered(receipt, 40), other, new Uint8Array()]) {
    await expect(take({ receipt: wrong })).rejects.toEqual(invalid);
  }
  await expect(take({ envelope: altered(envelope, 90) })).rejects.toEqual(invalid);
  expect((await take({ installation: 'ab'.repeat(32) })).ack).toEqual({ type: 'Keep' });
  expect((await take({})).outcome).toEqual({ type: 'Accepted' });
});

test('an attempt for which nothing will ever come is passed over, and the own commit goes on to the next', async () => {
  const { world, all } = await groupOf(2);
  const [ann] = all as [Device, Device];
  await ann.update();
  const slotOfAnn = async () =>
    (await ann.read(({ watchList }) => watchList)).find(({ kind }) => kind === 'CommitSlot');
  const { mailbox = '' } = (await slotOfAnn()) ?? {};
  const [early, late] = [0, 3].map((attempt) => world.box.depositSlot(mailbox, attempt, new Uint8Array(1)).value);
  const pass = (receipt: Uint8Array = new Uint8Array()) =>
    ann.step((session) => session.slotStatus(T, 0, 'Void', receipt));
  await expect(pass(early?.signedReceipt)).rejects.toEqual(refused('ReceiptInvalid'));
  const { events, outbound } = await pass(late?.signedReceipt);
  expect(events).toEqual([{ type: 'CommitRedeposited', slot: mailbox, attempt: 3 }]);
  expect(outbound).toMatchObject([{ mailbox, destination: { type: 'CommitSlot', attempt: 3 } }]);
  expect(await slotOfAnn()).toMatchObject({ attempt: 3 });
});

test('a member who comes back when the home server has forgotten their own change still has it', async () => {
  const { world, all } = await groupOf(2);
  const [ann] = all as [Device, Device];
  await ann.update();
  const [commit] = await ann.read(({ outbox }) => outbox);
  if (!commit) throw new Error('The commit is not in the outbox.');
  const { signedReceipt } = world.box.depositSlot(commit.mailbox, 0, commit.envelope).value;
  const { events } = await ann.step((session) => session.slotStatus(T, 0, 'Expired', signedReceipt));
  expect(events).toEqual([{ type: 'CommitAccepted', kind: 'Update', epoch: 2n }]);
  expect(await ann.read(({ phase }) => phase)).toEqual({ type: 'Active' });
});

test('a device that cannot go on says why, and sends nothing', async () => {
  const { world, all } = await groupOf(2);
  const [ann, ben] = all as [Device, Device];
  const phaseOf = (device: Device) => device.read(({ phase }) => phase);
  await ann.step((session) => session.observeInstallation('ab'.repeat(32)));
  expect(await phaseOf(ann)).toEqual({ type: 'NeedsRecovery', reason: 'Installation' });
  await expect(ann.say('lost')).rejects.toEqual(refused('NotActive'));
  await ann.step((session) => session.observeInstallation(world.box.installation));
  expect(await phaseOf(ann)).toEqual({ type: 'Active' });

  const { id, generation, plaintext } = ben.stored as NonNullable<Device['stored']>;
  const copy = await engine.openAdminInvitationSession(id, plaintext, generation, 'DetectedClone');
  expect([copy.phase, copy.outbox]).toEqual([{ type: 'NeedsRecovery', reason: 'DetectedClone' }, []]);
  for (const damaged of [plaintext.slice(1), plaintext.slice(0, -1), new Uint8Array()]) {
    const opening = engine.openAdminInvitationSession(id, damaged, generation, 'TrustedLocalRestart');
    await expect(opening).rejects.toEqual(refused('SnapshotMalformed'));
  }

  const slot = (await ben.read(({ watchList }) => watchList)).find(({ kind }) => kind === 'CommitSlot');
  const { signedReceipt } = world.box.depositSlot(slot?.mailbox ?? '', 0, new Uint8Array(1)).value;
  await ben.say('never sent');
  await ben.step((session) => session.slotStatus(T, 0, 'Expired', signedReceipt));
  expect(await phaseOf(ben)).toEqual({ type: 'NeedsRecovery', reason: 'Gap' });
  expect(await ben.read(({ outbox }) => outbox)).toEqual([]);
});
