import { expect, onTestFinished, test, vi } from 'vitest';
import { ArchiveStorageError } from '../../../../lib/chat/archive-port.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { DAY, T } from '../../../../lib/home-node/home-node-fixture.ts';
import { RelayPool } from '../../../../lib/nostr/relay-pool.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { keysToEndRoom } from '../../joining/link/link-rights.ts';
import { readNodeRoom } from '../../records/node-rooms.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { listRoomRecords } from '../../records/saved-room.ts';
import { endRoomForEveryone } from '../../room/endings/end-room.tsx';
import { gatherMaterial } from '../../tidy-up/gather-material.ts';
import { createSweep, type SweepNeeds } from '../../tidy-up/sweep.ts';
import { ownerOf, roomOnRelay } from '../people-on-node-fixture.ts';

const [ANN, BEN, CEM, DAN] = [2, 3, 4, 5];

test('a room moves with its history, and all members follow: at once, after a call, and after a while', async () => {
  const { ann, join } = await roomOnRelay();
  const [ben, cem, dan] = [await join(BEN), await join(CEM), await join(DAN)];
  const words = Array.from({ length: 40 }, (_, index) => `Word ${index}`);
  for (const [index, word] of words.entries()) await [ann, ben, cem, dan][index % 4]?.says(word);
  await dan.turnsOff();
  cem.isOnCall(true);
  await ann.movesRoom();
  expect([ann, ben, cem].map((each) => each.isOnNode())).toEqual([true, true, false]);
  expect(cem.said.at(-1)).toBe('This room is moving to node.example. This device will follow after its call ends.');

  cem.isOnCall(false);
  await cem.settles();
  await dan.comesBack();
  await dan.settles();
  expect([cem.isOnNode(), dan.isOnNode()]).toEqual([true, true]);
  await dan.says('All here?');
  for (const each of [ann, ben, cem, dan]) expect(each.texts()).toEqual([...words, 'All here?']);
  expect(ann.knocks.cards).toEqual([]);
});

test.each([
  ['away', false],
  ['on a call', true],
])('a member %s during the move, then away for five weeks, follows all the same', async (_where, isOnCall) => {
  const { clock, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  if (isOnCall) ben.isOnCall(true);
  else await ben.turnsOff();
  await ann.movesRoom();
  await ben.turnsOff();
  ben.isOnCall(false);
  for (let week = 0; week < 5; week++) {
    await clock.sleep(7 * DAY * 1000);
    await clock.pass(120_000);
  }
  await ben.comesBack();
  await ben.settles();
  expect(ben.isOnNode()).toBe(true);
  expect(ann.knocks.cards).toEqual([]);
});

test('a member who cannot read their own archive any more follows all the same', async () => {
  expectWarning('without bringing what it has kept');
  const { ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  await ann.says('Here first');
  Object.assign(ben.page.archives, {
    everythingOf: () => Promise.reject(new ArchiveStorageError('The disk is damaged.')),
  });
  await ann.movesRoom();
  await ben.settles();
  expect([ben.isOnNode(), ben.texts()]).toEqual([true, ['Here first']]);
});

test('a removed member stays behind, and a member who missed the removal follows under the new key', async () => {
  const { ann, join } = await roomOnRelay();
  const [ben, cem, dan] = [await join(BEN), await join(CEM), await join(DAN)];
  await dan.turnsOff();
  await ann.removes(cem.pubkey);
  await ann.movesRoom();
  await dan.comesBack();
  await dan.settles();
  await cem.comesBack();
  await cem.settles();
  await ann.says('Just us');
  expect([ben, dan].map((each) => [each.isOnNode(), each.texts()])).toEqual([ben, dan].map(() => [true, ['Just us']]));
  expect(cem.isOnNode()).toBe(false);
});

test('a guest who is there and would not get the room’s next key has to ask before they follow', async () => {
  const { ann, join } = await roomOnRelay();
  const [ben, cem] = [await join(BEN), await join(CEM)];
  // a removed member still has the key, and could be this guest
  vi.spyOn(ann.room().session, 'nextMembers').mockReturnValue([ann.pubkey, ben.pubkey].toSorted());
  await ann.movesRoom();
  for (const each of [ben, cem]) await each.settles();
  expect([ben, cem].map((each) => each.isOnNode())).toEqual([true, false]);
  expect(ann.knocks.cards.map(({ guest }) => guest.account)).toEqual([cem.pubkey]);
});

test('a member whom the owner has blocked for herself comes along, and one who was removed does not', async () => {
  const { ann, join } = await roomOnRelay();
  const [ben, cem, dan] = [await join(BEN), await join(CEM), await join(DAN)];
  for (const each of [ben, cem, dan]) ann.blocks(each.pubkey);
  await ann.removes(cem.pubkey);
  await dan.turnsOff();
  await ann.movesRoom();
  await dan.comesBack();
  for (const each of [ben, cem, dan]) await each.settles();
  expect([ben, cem, dan].map((each) => each.isOnNode())).toEqual([true, false, true]);
  const lent = ann.room().session.relayDevices();
  expect(new Set(lent.map(({ participant }) => participant))).toEqual(new Set([ann.pubkey, ben.pubkey, dan.pubkey]));
  expect(ann.knocks.cards).toEqual([]);
});

test('a node that alters one message gets no room, which goes on where it was', async () => {
  expectWarning('A room could not move to its node');
  const { line, publicRelay, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  for (const word of ['One', 'Two', 'Three']) await ann.says(word);
  const { roomId, device } = ann.room().session;
  const [{ id } = {}] = publicRelay.find([{ kinds: [KINDS.CHAT], '#d': [roomId], authors: [device] }]);
  line.alter = (frame) => (frame.includes(`"id":"${id}"`) ? frame.replace('"content":"', '"content":"A') : frame);
  await ann.movesRoom();
  expect(ann.said.at(-1)).toMatch('This device has not moved yet');
  await ben.says('Still here');
  expect([ann, ben].map((each) => [each.isOnNode(), each.texts()])).toEqual(
    [ann, ben].map(() => [false, ['One', 'Two', 'Three', 'Still here']]),
  );
});

test.each([
  ['one of the owner’s two devices', 1],
  ['both of them at once', 2],
])('a move by %s brings all members to the same place', async (_who, movers) => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue(); // that a device may have to ask, which depends on who is first
  onTestFinished(() => warned.mockRestore());
  const { ann, join } = await roomOnRelay();
  const [second, ben] = [await join(ANN), await join(BEN)];
  saveRoomOwnerRecord(second.records, ann.room().session.roomId, ann.pubkey, ownerOf(ann));
  await second.turnsOff();
  await second.comesBack();
  for (const each of [ann, second].slice(0, movers)) each.move?.choice?.start();
  await ann.settles();
  await second.settles();
  await ben.settles();
  await ben.says('Here');
  const places = [ann, second, ben].map((each) => [each.isOnNode(), each.texts()]);
  expect(places).toEqual([ann, second, ben].map(() => [true, ['Here']]));
  const kept = [ann, second, ben].map(({ records, pubkey }) =>
    readNodeRoom(records, ben.room().session.roomId, pubkey, T + DAY),
  );
  expect(new Set(kept.map((record) => record?.node.event.id)).size).toBe(1);
});

test.each([true, false])('a room that has moved destroys itself only when its keeper says so: %s', async (destruct) => {
  const { clock, ann, join } = await roomOnRelay();
  const [ben, cem] = [await join(BEN), await join(CEM)];
  // he missed the move, and finds the end where the room was before
  await cem.turnsOff();
  await ann.movesRoom();
  const room = ann.room();
  await endRoomForEveryone(room, keysToEndRoom(room), destruct);
  await clock.pass(10_000);
  await cem.looksAway();
  expect(cem.ended).toMatchObject([{ how: 'byKeeper', destruct }]);
  for (const { records } of [ann, ben]) {
    const [saved] = listRoomRecords(records);
    expect([saved?.endedAt !== undefined, saved?.destruct === true]).toEqual([true, destruct]);
  }
});

test('a keeper who has a room destroyed that had ended without an answer still reaches its members', async () => {
  const { clock, mood, passUntil, publicRelay, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  await ann.movesRoom();
  const room = ann.room();
  const end = (destruct: boolean) => passUntil(endRoomForEveryone(room, keysToEndRoom(room), destruct));
  mood.answer = (path, deed) => {
    if (path === '/node/v1/close') deed();
    throw new Error('The line is cut');
  };
  await expect(end(false)).rejects.toThrow('cannot be reached');
  delete mood.answer;
  await end(true);
  await clock.pass(10_000);
  const [saved] = listRoomRecords(ben.records);
  expect([saved?.endedAt !== undefined, saved?.destruct]).toEqual([true, undefined]);

  const openPool = () =>
    new RelayPool(['wss://memory.example/'], { clock, openSocket: publicRelay.openSocket as never, random: () => 0.5 });
  const needs = {
    storage: ben.page.storage,
    records: ben.records,
    clock,
    seconds: { listen: () => () => {} },
    date: { now: () => nowSeconds(clock) },
    signal: createLife().signal,
    openPool,
    relaysOf: (_roomId: string, hints: readonly string[]) => hints,
    lockIfFree: vi.fn(async () => null),
  };
  const sweep = createSweep({ ...needs, planNeeds: () => needs } as unknown as SweepNeeds);
  await passUntil(expect.poll(() => listRoomRecords(ben.records)).toMatchObject([{ destruct: true }]));
  expect(needs.lockIfFree).toHaveBeenCalledWith(`quendle.self-destruct.${saved?.roomId}`, expect.anything());
  sweep.close();
});

test.each([
  ['comes back only later', true],
  ['hears of it on the room’s relay', false],
])('a room is destroyed though the node’s answer was lost, and its keeper %s', async (_what, leaves) => {
  const { clock, mood, passUntil, ann, join } = await roomOnRelay();
  const [ben, cem] = [await join(BEN), await join(CEM)];
  // he missed the move, and finds the end where the room was before
  await cem.turnsOff();
  await ann.movesRoom();
  await ben.settles();
  const room = ann.room();
  mood.answer = (path, deed) => {
    if (path === '/node/v1/close') deed();
    throw new Error('The line is cut');
  };
  const ending = passUntil(endRoomForEveryone(room, keysToEndRoom(room), true));
  await expect(ending).rejects.toThrow('cannot be reached');
  if (leaves) await ann.turnsOff();
  delete mood.answer;
  await clock.pass(10_000);
  if (leaves) await ann.comesBack();
  await clock.pass(10_000);
  await cem.comesBack();
  for (const { stage, records } of [ann, ben, cem]) {
    expect([stage.shown, listRoomRecords(records)]).toMatchObject([null, [{ destruct: true }]]);
  }
});

test('when a room that has moved is over, people can still delete what they had said before', async () => {
  const { clock, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  const { roomId, device } = ben.room().session;
  await ann.movesRoom();
  const room = ann.room();
  await endRoomForEveryone(room, keysToEndRoom(room), true);
  await clock.pass(10_000);
  const [anns, bens] = [ann, ben].map(({ records }) =>
    gatherMaterial(records, roomId, nowSeconds(clock), (hints) => hints),
  );
  expect(bens?.visits.map(({ deviceSk }) => publicKeyOf(deviceSk))).toEqual([device]);
  for (const material of [anns, bens]) {
    expect(material?.relays).toEqual(['wss://memory.example/']);
    expect(material?.epochs.length).toBeGreaterThan(0);
  }
  // so that nobody comes in by its old link any more
  expect(anns?.link?.inviterSk).toBeInstanceOf(Uint8Array);
});

test('messages go out as before when the node dies after the move was announced', async () => {
  expectWarning('A home node does not say that this device may be in a room');
  expectWarning('This device could not follow a room to its node yet');
  const { clock, mood, ann, join } = await roomOnRelay();
  const [ben, cem] = [await join(BEN), await join(CEM)];
  for (const each of [ben, cem]) each.isOnCall(true);
  await ann.movesRoom();
  mood.answer = () => {
    throw new Error('The line is cut');
  };
  for (const each of [ben, cem]) each.isOnCall(false);
  await clock.pass(20_000);
  expect(ben.said.at(-1)).toMatch('This device will follow as soon as one of the owner’s devices is online.');
  expect(ben.move?.waitsFor()).toBeNull();
  await ben.says('Is anybody here?');
  expect(cem.texts()).toEqual(['Is anybody here?']);
  delete mood.answer;
  await clock.pass(300_000);
  await Promise.all([ben, cem].map((each) => each.settles()));
  expect([ann, ben, cem].map((each) => [each.isOnNode(), each.texts()])).toEqual(
    Array.from({ length: 3 }, () => [true, ['Is anybody here?']]),
  );
});
