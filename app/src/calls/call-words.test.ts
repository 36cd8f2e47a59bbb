import { expect, test } from 'vitest';
import { callAction, callDuration, callOnText, onCallWithText } from './call-words.ts';

test('the button offers what can be done now', () => {
  const standings = [
    { mineOn: false, otherDevicesOn: false },
    { mineOn: false, otherDevicesOn: true },
    { mineOn: true, otherDevicesOn: true },
  ];
  expect(standings.map(callAction)).toEqual(['start', 'join', 'leave']);
});

test('a few people are named, and the others counted', () => {
  const names = ['Ann', 'Ben', 'Cid', 'Dan', 'Eve'];
  expect([1, 2, 3, 4, 5].map((count) => callOnText(names.slice(0, count)))).toEqual([
    'Call on · Ann',
    'Call on · Ann and Ben',
    'Call on · Ann, Ben and Cid',
    'Call on · Ann, Ben and 2 more',
    'Call on · Ann, Ben and 3 more',
  ]);
  expect([0, 1, 3, 5].map((count) => onCallWithText(names.slice(0, count)))).toEqual([
    'On the call. Just you.',
    'On the call with Ann.',
    'On the call with Ann, Ben, Cid.',
    'On the call with Ann, Ben, Cid and 2 more.',
  ]);
});

test('a call’s time is read like a clock', () => {
  expect([-5, 0, 65, 3600, 36_061].map((seconds) => callDuration(100, 100 + seconds))).toEqual([
    '00:00',
    '00:00',
    '01:05',
    '1:00:00',
    '10:01:01',
  ]);
});
