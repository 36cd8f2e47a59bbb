import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { DAY, T } from '../../../../lib/home-node/home-node-fixture.ts';
import { keysToEndRoom } from '../../joining/link/link-rights.ts';
import { readNodeRoom } from '../../records/node-rooms.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { listRoomRecords } from '../../records/saved-room.ts';
import { endRoomForEveryone } from '../../room/endings/end-room.tsx';
import { roomOnRelay } from '../people-on-node-fixture.ts';

const [ANN, BEN, CEM, DAN] = [2, 3, 4, 5];

type Computer = Awaited<ReturnType<typeof roomOnRelay>>['ann'];

/** As her account brings it to her other devices. */
const ownerOf = (ann: Computer) => ({
  key: toHex(keysToEndRoom(ann.room())?.authoritySk ?? new Uint8Array()),
  members: [],
  removed: [],
});

test('a room moves with its history, and everybody follows: at once, after a call, and after a while', async () => {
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
])('whoever was %s during the move, and then away for five weeks, follows all the same', async (_where, isOnCall) => {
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

test('whoever was removed stays behind, and whoever missed that follows under the new key', async () => {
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

test('two devices of the owner that move the room at once bring everybody to the same place', async () => {
  const { ann, join } = await roomOnRelay();
  const [second, ben] = [await join(ANN), await join(BEN)];
  saveRoomOwnerRecord(second.records, ann.pubkey, ann.room().session.roomId, ownerOf(ann));
  await second.turnsOff();
  await second.comesBack();
  for (const each of [ann, second]) each.move?.choice?.start();
  await ann.settles();
  await ben.settles();
  await ben.says('Here');
  const places = [ann, second, ben].map((each) => [each.isOnNode(), each.texts()]);
  expect(places).toEqual([ann, second, ben].map(() => [true, ['Here']]));
  const kept = [ann, second, ben].map(({ records, pubkey }) =>
    readNodeRoom(records, pubkey, ben.room().session.roomId, T + DAY),
  );
  expect(new Set(kept.map((record) => record?.node.event.id)).size).toBe(1);
});

test.each([true, false])('a room that has moved destroys itself only when its keeper says so: %s', async (destruct) => {
  const { clock, ann, join } = await roomOnRelay();
  const ben = await join(BEN);
  await ann.movesRoom();
  const room = ann.room();
  await endRoomForEveryone(room, keysToEndRoom(room), destruct);
  await clock.pass(10_000);
  for (const { records } of [ann, ben]) {
    const [saved] = listRoomRecords(records);
    expect([saved?.endedAt !== undefined, saved?.destruct === true]).toEqual([true, destruct]);
  }
});

test('messages go out as before when the node dies after the move was announced', async () => {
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
