import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { altered, Device, engine, groupOf, membersOf, personas, settle } from './engine-fixture.ts';
import { withNumber } from './texts.ts';
import type { Delivery } from './types.ts';

const T = 1_767_225_600;
const DAY = 86_400;
const refused = (code: string) => expect.objectContaining({ kind: 'engine', code });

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

test('a device looks past what is gone from the slot of an epoch that it has left, and keeps its keys for two weeks at most', async () => {
  const { world, all, rounds } = await groupOf(3);
  const [ann, ben] = all as [Device, Device];
  await ann.update();
  await rounds(ann, ben);
  const left = async () => (await ben.read(({ watchList }) => watchList)).find(({ kind }) => kind === 'LeftSlot');
  const { mailbox = '' } = (await left()) ?? {};
  expect(await left()).toMatchObject({ attempt: 1 });
  const { signedReceipt } = world.box.depositSlot(mailbox, 3, new Uint8Array(1)).value;
  for (const [attempt, status, next] of [
    [1, 'Void', 3],
    [3, 'Expired', 4],
  ] as const) {
    await ben.step((session) => session.slotStatus(T, attempt, status, signedReceipt));
    expect(await left()).toMatchObject({ attempt: next });
  }
  expect(await ben.read(({ phase }) => phase)).toEqual({ type: 'Active' });
  await ben.step((session) => session.tick(T + 14 * DAY));
  expect(await left()).toBeUndefined();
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

test('a group that an earlier version has stored opens, and goes on', async () => {
  const { all, rounds } = await groupOf(2);
  const [ann, ben] = all as [Device, Device];
  const { stored } = ben;
  if (!stored) throw new Error('This device has no group.');
  // version 1 ends before three lists, which are still empty here
  const plaintext = stored.plaintext.slice(0, -12);
  plaintext[3] = 1;
  ben.stored = { ...stored, plaintext };
  await ben.say('still here');
  await rounds();
  expect(ann.heard).toEqual(['still here']);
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
