/*
 * Feeds both choosers a timeline of who is heard, one letter per person, and compares each answer
 * with the wait it asks for. The steps build on each other, because the choosers remember when
 * each person began and who stood where.
 */
import { expect, test } from 'vitest';
import { SpeakerChooser, StripOrder } from './speaker-choice.ts';

test('the large picture stays for a moment while people talk over each other', () => {
  const chooser = new SpeakerChooser();
  const heard = [
    [0, ''],
    [400, 'c'],
    [900, 'bc'],
    [1500, 'bc'],
    [1600, 'b'],
    [3000, 'b'],
    [3100, ''],
  ] as const;
  const answers = heard.map(([now, speaking]) => chooser.update(new Set(speaking), ['a', 'b', 'c'], now));
  // At 1500 `c` wins over `b`, having spoken since 400 rather than 900. Silence at 3100 changes
  // nothing.
  expect(answers.map(({ current, recheckIn }) => [current, recheckIn])).toEqual([
    ['a', null],
    ['a', 1100],
    ['a', 600],
    ['c', null],
    ['c', 1400],
    ['b', null],
    ['b', null],
  ]);
  // whoever has gone is not waited for
  expect(chooser.update(new Set('c'), ['a', 'c'], 3200).current).toBe('c');
  expect(chooser.update(new Set(), [], 3300).current).toBeNull();
});

test('a member who speaks for longer than a word comes to the front of the small pictures, behind the pinned ones', () => {
  const order = new StripOrder();
  const heard = [
    [0, 'a'],
    [1000, 'ab'],
    [1500, 'ab'],
    [2500, 'b'],
    [2600, ''],
  ] as const;
  const answers = heard.map(([now, speaking]) => order.update(new Set(speaking), null, now));
  // At 1000 `a` has 500 left and `b` 1500, and the shorter wait is reported.
  expect(answers.map(({ first, recheckIn }) => [first.join(''), recheckIn])).toEqual([
    ['', 1500],
    ['', 500],
    ['a', 1000],
    ['ba', null],
    ['ba', null],
  ]);
  expect(order.update(new Set(), 'c', 2700).first.join('')).toBe('cba');
});
