/*
 * Runs fitCall over a table of windows and turns each result into a list of words, so that one
 * string holds a whole case.
 */
import { expect, test } from 'vitest';
import { fitCall } from './call-fit.ts';

test('the larger the text, the less stands beside the pictures of a call', () => {
  const fits = (width: number, height: number, text = 16) => {
    const { chat, oneAtATime, isPhone, views, onlyRounds } = fitCall({ width, height, text });
    const alone = isPhone ? 'phone' : oneAtATime && 'one at a time';
    return [chat && 'chat', alone, views && 'views', !onlyRounds && 'rooms'].filter(Boolean).join();
  };
  // With text of 16 the three width limits are 760, 944 and 1400 pixels, with 24 they are 1140,
  // 1416 and 2100: so 1280 has the chat but no views.
  const cases = [
    [900, 540, 16, 'phone'],
    [390, 844, 16, 'phone,rooms'],
    [844, 390, 16, 'phone,rooms'],
    [1025, 540, 16, 'one at a time'],
    [701, 800, 16, 'rooms'],
    [701, 799, 16, 'one at a time,rooms'],
    [900, 541, 16, 'chat'],
    [944, 541, 16, 'chat,views'],
    [899, 800, 16, 'rooms'],
    [1400, 800, 16, 'chat,views,rooms'],
    [900, 640, 20, 'one at a time'],
    [1280, 800, 24, 'chat'],
    [1600, 1000, 24, 'chat,views'],
  ] as const;
  expect(cases.map(([width, height, text]) => fits(width, height, text))).toEqual(cases.map(([, , , then]) => then));
});
