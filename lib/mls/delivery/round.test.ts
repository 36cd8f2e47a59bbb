import { expect, test } from 'vitest';
import { randomBytes } from '../../crypto/bytes.ts';
import { forgeTexts } from '../engine/altered-program-fixture.ts';
import { createRounds } from './round-fixture.ts';

const HOUR_MS = 3_600_000;
const DONE = { state: 'done', phase: 'Active', held: 0, leafHeld: 0, stalled: false, limited: false };
const STALE = { state: 'pending', reason: 'stale', refused: false };
const unavailable = { state: 'unavailable' } as const;

/** Ann’s group with others in it. */
async function createGroup(count: number, options?: Parameters<typeof createRounds>[0]) {
  const rounds = createRounds(options);
  const [ann, ...others] = Array.from({ length: count }, rounds.newMember) as [
    ReturnType<typeof rounds.newMember>,
    ...ReturnType<typeof rounds.newMember>[],
  ];
  await ann.create();
  await ann.add(...others);
  const added = await ann.round();
  for (const other of others) await other.round();
  return { ...rounds, ann, others, added };
}

test('a newcomer is in after one round of each device', async () => {
  const { ann, others, added, newMember } = await createGroup(3);
  expect(added).toMatchObject({ ...DONE, delivered: 3, processed: 1 });
  await ann.say('hello');
  await others[0]?.say('hi');
  expect(await ann.round()).toMatchObject({ ...DONE, delivered: 2 });
  for (const other of others) expect(await other.round()).toMatchObject(DONE);
  expect(others.map(({ heard }) => heard)).toEqual([['hello'], ['hello', 'hi']]);

  const late = newMember();
  await ann.add(late);
  await ann.round();
  await ann.say('welcome');
  await ann.round();
  expect(await late.round()).toMatchObject({ ...DONE, processed: 2 });
  expect(late.heard).toEqual(['welcome']);
});

test('a device sends nothing to a group before it has heard who is still in it', async () => {
  const { ann, others } = await createGroup(3);
  const [cem, dan] = others;
  if (!cem || !dan) throw new Error('They are not there.');
  await ann.remove(dan);
  await ann.round();
  await ann.round();
  await cem.say('without Dan');

  cem.asked = [];
  cem.fault = (request) => (request === 'slotStatus' ? unavailable : null);
  expect(await cem.round()).toMatchObject({ ...DONE, delivered: 0, stalled: true });
  cem.fault = (request) =>
    request === 'slotStatus' ? { state: 'refused', status: 500, code: 'internal', serverTime: 1 } : null;
  expect(await cem.round()).toMatchObject({ ...DONE, delivered: 0, stalled: true });
  expect(cem.asked).not.toContain('deposit');

  cem.fault = () => null;
  expect(await cem.round()).toMatchObject({ ...DONE, delivered: 1 });
  await ann.round();
  expect(ann.heard).toEqual(['without Dan']);
  expect(await dan.round()).toEqual({ state: 'stopped', phase: { type: 'Removed' } });
  expect(dan.heard).toEqual([]);
});

test('two changes at once both count, and records that were lost on the way go with the next round', async () => {
  const { ann, others, newMember } = await createGroup(2);
  const [ben] = others;
  if (!ben) throw new Error('He is not there.');
  const benLeaf = await ben.read(({ ownLeafId }) => ownLeafId);
  await ann.setAdmins((admins) => [...admins, benLeaf]);
  await ann.round();
  await ben.round();

  const [cem, dan] = [newMember(), newMember()];
  await ann.add(cem);
  await ben.add(dan);
  // the commit has reached the home server, and Ann does not know
  ann.fault = (request) => (request === 'depositSlot' ? unavailable : null);
  expect(await ann.round()).toMatchObject({ ...DONE, delivered: 0, stalled: true });
  ann.fault = () => null;
  for (const member of [ben, ann, ben, cem, dan, ann]) await member.round();
  await ann.say('everybody');
  for (const member of [ann, ben, cem, dan]) expect(await member.round()).toMatchObject(DONE);
  expect([ben, cem, dan].map(({ heard }) => heard)).toEqual([['everybody'], ['everybody'], ['everybody']]);
});

test('a full mailbox keeps only its owner’s records back', async () => {
  const { ann, others, box } = await createGroup(3);
  box.capacity = 1;
  for (const text of ['one', 'two', 'three']) await ann.say(text);
  expect(await ann.round()).toMatchObject({ ...DONE, delivered: 2, leafHeld: 2 });
  ann.fault = (request) =>
    request === 'deposit' ? { state: 'refused', status: 429, code: 'rate-limited', serverTime: 1 } : null;
  for (const other of others) await other.round();
  expect(await ann.round()).toMatchObject({ ...DONE, delivered: 0, leafHeld: 2, limited: true });
  ann.fault = () => null;
  for (let turn = 0; turn < 3; turn++) for (const member of [ann, ...others]) await member.round();
  expect(others.map(({ heard }) => heard)).toEqual(Array(2).fill(['one', 'two', 'three']));
});

test('a round has an end, and the next one goes on from there', async () => {
  const { ann, others, clock } = await createGroup(2);
  const [ben] = others;
  for (let number = 0; number < 5; number++) await ann.say(String(number));
  expect(await ann.round({ maxRecords: 3 })).toMatchObject({ ...DONE, delivered: 3 });
  await ann.round();
  await ben?.say('me too');
  expect(await ben?.round({ maxRecords: 2 })).toMatchObject({ ...DONE, processed: 2, delivered: 1 });
  expect(await ben?.round()).toMatchObject({ ...DONE, processed: 3, delivered: 0 });
  expect(ben?.heard).toEqual(['0', '1', '2', '3', '4']);

  const watched = () => ann.read(({ watchList }) => watchList.map(({ kind }) => kind));
  expect(await watched()).toEqual(['RetainedLeaf', 'Leaf', 'CommitSlot']);
  await clock.pass(2 * HOUR_MS);
  await ann.round();
  expect(await watched()).toEqual(['Leaf', 'CommitSlot']);
});

test('a member who was removed cannot keep a device from sending, however full its mailboxes are', async () => {
  const { ann, others, box } = await createGroup(3);
  const [ben, cem] = others;
  if (!ben || !cem) throw new Error('They are not there.');
  await ann.remove(cem);
  await ann.round();
  await ben.round();
  for (const text of ['one', 'two']) {
    await ann.say(text);
    for (const { kind, mailbox } of await ben.read(({ watchList }) => watchList)) {
      if (kind !== 'CommitSlot') for (let count = 0; count < 4; count++) box.deposit(mailbox, randomBytes(40));
    }
    await ben.say(text);
    await ann.update();
    await ann.round();
    expect(await ben.round({ maxRecords: 4 })).toMatchObject({ ...DONE, delivered: 1 });
    await ann.round();
  }
  expect(ann.heard).toEqual(['one', 'two']);
  for (let turn = 0; turn < 3; turn++) await ben.round({ maxRecords: 4 });
  expect(ben.heard).toEqual(['one', 'two']);
});

test('a member who fills the place for changes keeps no other one from writing, not even after a change of their own', async () => {
  const { ann, others, box } = await createGroup(2);
  const [ben] = others;
  if (!ben) throw new Error('He is not there.');
  const slot = await ben.read(({ watchList }) => watchList.find(({ kind }) => kind === 'CommitSlot')?.mailbox ?? '');
  for (let attempt = 0; attempt < 200; attempt++) box.depositSlot(slot, attempt, randomBytes(60));
  await ben.say('Hello Ann');
  expect(await ben.round()).toMatchObject({ ...DONE, delivered: 1 });
  await ben.update();
  await ben.say('Are you there?');
  expect(await ben.round()).toMatchObject(DONE);
  await ann.round();
  expect(ann.heard).toEqual(['Hello Ann', 'Are you there?']);
});

test('a member who was removed and writes on keeps a device neither from hearing the others nor from following them', async () => {
  const { ann, others, box } = await createGroup(3);
  const [ben, mallory] = others;
  if (!ben || !mallory) throw new Error('They are not there.');
  await ann.remove(mallory);
  await ann.round();
  await ben.round();
  const texts = ['one', 'two', 'three', 'four', 'five'];
  for (const [turn, text] of texts.entries()) {
    const forged = [1, 2, 3, 4].map((number) => [BigInt(4 * turn + number), 'still here'] as const);
    await forgeTexts(mallory, { box }, forged, 4 * turn);
    await ann.say(text);
    await ann.update();
    await ann.round();
    await ben.say(text);
    expect(await ben.round({ maxRecords: 4 })).toMatchObject({ ...DONE, delivered: 1 });
    expect(ben.heard.filter((each) => texts.includes(each))).toEqual(texts.slice(0, turn + 1));
  }
  await ann.round();
  expect(ann.heard.filter((each) => texts.includes(each))).toEqual(texts);
});

test('a device that comes back late reads all texts in their order, however often the group has changed', async () => {
  const { ann, others } = await createGroup(2);
  const [ben] = others;
  const texts = Array.from({ length: 42 }, (_, number) => `text ${number}`);
  for (const [number, text] of texts.entries()) {
    await ann.say(text);
    if (number % 6 < 5) continue;
    await ann.round();
    await ann.update();
    await ann.round();
  }
  for (let turn = 0; turn < texts.length / 3; turn++) await ben?.round({ maxRecords: 3 });
  expect(ben?.heard).toEqual(texts);
});

test('a round ends at once when it cannot count on what it has seen', async () => {
  const { ann, others } = await createGroup(2);
  const [ben] = others;
  if (!ben) throw new Error('He is not there.');
  ann.fault = () => ({ state: 'not-signed', reason: 'denied' });
  expect(await ann.round()).toEqual({ state: 'offline', answer: { state: 'not-signed', reason: 'denied' } });

  const during = (act: () => unknown) => {
    ann.fault = (request) => {
      if (request === 'fetch') act();
      return null;
    };
  };
  const { stored } = ann;
  during(() => {
    if (stored) ann.stored = { ...stored, generation: stored.generation + 1n };
  });
  expect(await ann.round()).toEqual(STALE);
  ann.stored = stored;
  during(() => {
    ann.isCurrent = false;
  });
  expect(await ann.round()).toEqual(STALE);
  expect(() => ann.open({ maxPages: 17 })).toThrow('Invalid MLS driver configuration');
});

test('one round at a time runs for a group, and closing waits for it', async () => {
  const { ann, clock } = await createGroup(2);
  let goOn = () => {};
  const lock = async <T>(_name: string, work: () => Promise<T>) => {
    await new Promise<void>((resolve) => {
      goOn = resolve;
    });
    return work();
  };
  const round = ann.open({ lock });
  const first = round.round();
  expect(round.round()).toBe(first);
  ann.isCurrent = false;
  await clock.pass(50);
  expect(await first).toEqual(STALE);
  ann.asked = [];
  goOn();
  ann.isCurrent = true;
  expect(await round.round()).toEqual(STALE);
  expect(ann.asked).toEqual([]);

  const closing = ann.open({
    shutdown: async () => {
      throw new Error('It does not end.');
    },
  });
  const running = closing.round();
  await expect(closing.close()).rejects.toThrow('It does not end.');
  expect(await running).toEqual(STALE);
});
