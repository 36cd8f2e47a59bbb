/*
 * Checks when a meeting code runs out and the exact text that is copied for others, with the words
 * in the link, apart from it, or absent.
 */
import { expect, test } from 'vitest';
import { meetingCodeExpiry, meetingCodeLink, meetingCodeShareText } from './short-link.ts';

const [code, words] = ['K7P3WX9T', 'abacus above absorb abundant'];
const DAY = 86_400;

test('a code ends with its room, and within a week', () => {
  // Now is 0, so three days stay as they are, while ten days and a lasting room are both cut to
  // 604,740.
  expect([3 * DAY, 10 * DAY, null].map((endsAt) => meetingCodeExpiry(endsAt, 0))).toEqual([3 * DAY, 604_740, 604_740]);
});

test('what others get has the words inside the link, or apart from it', () => {
  const share = (all: string | null, areApart: boolean) => {
    // Where the words go apart, the link must be built without them.
    const link = meetingCodeLink('https://quendle.example/j/', code, areApart ? null : all);
    return meetingCodeShareText({ code, link, words: all, areApart }).text;
  };
  expect(share(words, false)).toBe('https://quendle.example/j/?c=K7P3WX9T#abacus-above-absorb-abundant');
  expect(share(words, true)).toBe(
    `Meeting code K7P-3WX-9T: https://quendle.example/j/?c=K7P3WX9T\nPassword words: ${words}`,
  );
  expect(share(null, false)).toBe('Meeting code K7P-3WX-9T: https://quendle.example/j/?c=K7P3WX9T');
});
