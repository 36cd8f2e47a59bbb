import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { nowSeconds } from '../flow/clock.ts';
import { doubtClock } from './clock-doubt.ts';
import { signEvent } from './event.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/'];
const [PRESENCE, MESSAGE] = [20_461, 1460];
const EXPIRED = 'invalid: ephemeral event expired';

function setUp() {
  const clock = createFakeClock();
  const tell = vi.fn();
  const verdict = doubtClock(clock, tell);
  const said = (url: string, kind: number, refusal: string | null, ageSeconds = 0) =>
    verdict(
      url,
      signEvent({ kind, created_at: nowSeconds(clock) - ageSeconds, tags: [], content: '' }, SECRET),
      refusal,
    );
  return { tell, said };
}
const SECRET = new Uint8Array(32).fill(1);

test('a relay that refuses only events that must be new makes the clock doubtful, until it passes one on', () => {
  const { tell, said } = setUp();
  said(A, MESSAGE, null);
  said(A, PRESENCE, EXPIRED);
  expect(tell).not.toHaveBeenCalled();
  said(A, PRESENCE, EXPIRED);
  said(B, PRESENCE, null); // this relay is too lenient to tell anything about the clock
  said(A, PRESENCE, EXPIRED);
  expect(tell.mock.calls).toEqual([[true]]);
  said(A, PRESENCE, null);
  expect(tell.mock.calls).toEqual([[true], [false]]);
});

test.each<[string, Parameters<ReturnType<typeof setUp>['said']>[]]>([
  ['the computer slept in between', Array(3).fill([A, PRESENCE, EXPIRED, 30])],
  ['the relay takes nothing from here', [[A, MESSAGE, 'invalid: no'], ...Array(3).fill([A, PRESENCE, 'invalid: no'])]],
  ['it does not want to', Array(3).fill([A, PRESENCE, 'blocked: not for you'])],
])('a clock is not doubted when %s', (_, verdicts) => {
  const { tell, said } = setUp();
  for (const verdict of verdicts) said(...verdict);
  expect(tell).not.toHaveBeenCalled();
});
