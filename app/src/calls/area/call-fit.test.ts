import { expect, test } from 'vitest';
import { fitCall } from './call-fit.ts';

test('the larger the text, the less stands beside the pictures of a call', () => {
  const fits = (width: number, height: number, text = 16) => {
    const { chat, views, onlyRounds } = fitCall({ width, height, text });
    return [chat && 'chat', views && 'views', !onlyRounds && 'rooms'].filter(Boolean).join();
  };
  const cases = [
    [900, 540, 16, ''],
    [900, 541, 16, 'chat,views'],
    [899, 800, 16, 'rooms'],
    [1400, 800, 16, 'chat,views,rooms'],
    [900, 640, 20, ''],
    [1280, 800, 24, 'chat'],
    [1600, 1000, 24, 'chat,views'],
  ] as const;
  expect(cases.map(([width, height, text]) => fits(width, height, text))).toEqual(cases.map(([, , , then]) => then));
});
