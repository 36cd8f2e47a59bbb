import { expect, test } from 'vitest';
import { roomCountdown, spokenDuration } from './countdown.ts';
import { formatRoomTime, whyOver } from './end-texts.ts';

const [MINUTE, HOUR, DAY] = [60, 3600, 86_400];

test.each([
  // seconds left, lifetime, stage, shown, read out
  [3 * DAY + 5, undefined, 'green', 'Ends in 3 days', 'Ends in 3 days'],
  [DAY + HOUR + MINUTE, undefined, 'green', 'Ends in 1 day 1 h', 'Ends in 1 day 1 hour'],
  [HOUR + 1, 10 * DAY, 'amber', 'Ends in 1 h 0 m', 'Ends in 1 hour'],
  [HOUR, 10 * DAY, 'red', 'Ends in 60:00', 'Ends in under 60 minutes'],
  [4 * MINUTE + 30, DAY, 'red', 'Ends in 4:30', 'Ends in under 5 minutes'],
  [90, DAY, 'red', 'Ends in 1:30', 'Ends in under 2 minutes'],
  // a short room is not near its end from the beginning on
  [10 * MINUTE + 1, 40 * MINUTE, 'green', 'Ends in 10 m', 'Ends in 10 minutes'],
  [121, 40 * MINUTE, 'amber', 'Ends in 2 m', 'Ends in 2 minutes 1 second'],
  [45, undefined, 'final', 'Ends in 0:45', 'Ends in under 1 minute'],
  [0, undefined, 'gone', 'Ended', 'Ended'],
])('%i seconds before the end of a room of %s seconds', (left, lifetime, stage, text, spoken) => {
  const startsAt = lifetime && 1000 + left - lifetime;
  const ending = { endsAt: 1000 + left, startsAt, destruct: false };
  expect(roomCountdown(ending, 1000)).toEqual({ stage, text, spoken });
});

test('times in words', () => {
  expect([45, 61, 270, 330, 2 * HOUR + 5 * MINUTE].map(spokenDuration)).toEqual([
    '45 seconds',
    '1 minute 1 second',
    '4 minutes 30 seconds',
    '5 minutes',
    '2 hours 5 minutes',
  ]);
  const at = new Date(2027, 0, 3, 14, 5).getTime() / 1000;
  expect(formatRoomTime(at)).toBe('Sun 3 Jan, 14:05');
  expect(whyOver({ endsAt: at })).toBe('This conference room ended on Sun 3 Jan, 14:05.');
  expect(whyOver({ endsAt: at, endedAt: at - 1 })).toBe('This room was ended by the person who started it.');
});
