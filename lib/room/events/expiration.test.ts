import { expect, it } from 'vitest';
import { capExpirationTag, checkRoomEnd } from './expiration.ts';

const room = ['d', 'room'];
const until = (end: string) => ['expiration', end];

it.each([
  ['no end', [room, until('50')], undefined, [room, until('50')]],
  ['new tag at the end', [room], 100, [room, until('100')]],
  ['the earlier one wins, in its place', [until('50'), room], 100, [until('50'), room]],
  ['a later one is cut', [until('500'), room], 100, [until('100'), room]],
  ['one of several stays', [until('500'), room, until('70')], 100, [until('70'), room]],
  ['what is no time does not count', [until('soon'), until('0'), room], 100, [until('100'), room]],
])('%s', (_name, tags, end, result) => {
  expect(capExpirationTag(tags, end)).toEqual(result);
  expect(capExpirationTag(tags, () => end)).toEqual(result);
});

it('an end is a valid time, at most 30 days ahead for a room', () => {
  expect(() => capExpirationTag([], 1.5)).toThrow('an expiration must be a positive whole number of seconds');
  const now = 1_767_225_600;
  checkRoomEnd(now + 2_592_000, now);
  expect(() => checkRoomEnd(Number.NaN, now)).toThrow('a room end must be a positive whole number of seconds');
  expect(() => checkRoomEnd(now, now)).toThrow('a room cannot end in the past');
  expect(() => checkRoomEnd(now + 2_592_001, now)).toThrow('a room cannot end more than 30 days from now');
});
