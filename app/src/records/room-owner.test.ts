/*
 * Checks how a keeper's record is read, joined with a kept one, and weighed for news. A store in
 * memory serves only the test that writes records and reads them back.
 */
import { expect, test } from 'vitest';
import { personInMemory } from './records-fixture.ts';
import { readRoomOwner, readRoomOwnerRecord, roomOwnerRecordAdds, saveRoomOwnerRecord } from './room-owner.ts';

const [KEY, ANN, BEN, EVE, ROOM] = ['1', 'a', 'b', 'e', '5'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
];
/**
 * More distinct keys than the 256 that a list holds, so that the cut shows.
 */
const many = Array.from({ length: 300 }, (_, index) => index.toString(16).padStart(64, '0'));

test.each([
  ['without lists', { key: KEY }, [], []],
  ['with other things among the people', { key: KEY, members: [ANN, 7, null, 'ann', ANN], removed: 'eve' }, [ANN], []],
  ['who removed a member', { key: KEY, members: [ANN, EVE], removed: [EVE, {}] }, [ANN], [EVE]],
  ['with too many people', { key: KEY, members: many, removed: [] }, many.slice(0, 256), []],
])('an owner %s keeps the key', (_what, value, members, removed) => {
  expect(readRoomOwner(value)).toEqual({ key: KEY, members, removed });
});

test('without a key there is no owner', () => {
  for (const value of [null, 'key', { members: [ANN] }, { key: KEY.slice(1) }]) expect(readRoomOwner(value)).toBeNull();
});

test('what several devices know is joined, and a kept key stays', () => {
  const store = personInMemory();
  const kept = () => readRoomOwnerRecord(store, ROOM, ANN);
  saveRoomOwnerRecord(store, ROOM, ANN, { key: KEY, members: [ANN, EVE], removed: [] });
  const incoming = { key: '2'.repeat(64), members: [BEN], removed: [EVE] };
  saveRoomOwnerRecord(store, ROOM, ANN, incoming);
  // EVE was a kept member, but the incoming removal outweighs that.
  expect(kept()).toEqual({ key: KEY, members: [ANN, BEN], removed: [EVE] });
  // The account is part of the record's name, so BEN finds nothing under his.
  expect(readRoomOwnerRecord(store, ROOM, BEN)).toBeNull();
});

test('full lists are not sent to and fro for ever', () => {
  const full = { key: KEY, members: [], removed: many.slice(0, 256) };
  // Joined, the list has 257 people and is cut to 256 again: EVE falls off the end, and the length
  // has not grown.
  expect(roomOwnerRecordAdds(full, { ...full, removed: [EVE] })).toBe(false);
  expect(roomOwnerRecordAdds({ ...full, removed: [BEN] }, { ...full, removed: [EVE] })).toBe(true);
});
