import { expect, test } from 'vitest';
import {
  isRateLimitNotice,
  readEvidenceOf,
  reasonPrefix,
  refusesForGood,
  tooManySubscriptions,
  writeRefusalText,
} from './relay-texts.ts';

test.each([
  ['rate-limited: not sent; slow down', 'rate-limited'],
  ['ERROR: rate-limited: slow down', 'rate-limited'],
  ['ERROR:blocked: no', 'blocked'],
  ['error: blocked: no', 'error'],
  ['Blocked: no', 'blocked'],
  ['you are blocked: no', null],
  ['', null],
])('the reason word of "%s" is %s', (text, prefix) => {
  expect(reasonPrefix(text)).toBe(prefix);
});

test.each([
  ['ERROR: TOO MANY CONCURRENT REQS', true, true],
  ['too many subscriptions', true, true],
  ['you are noting too much, rate limit reached', true, false],
  ['ratelimited', true, false],
  ['reader fell behind the rate limit', false, false],
  ['this is a corporate relay', false, false],
])('the notice "%s" asks to slow down: %s, because of too many questions: %s', (text, slow, many) => {
  expect([isRateLimitNotice(text), tooManySubscriptions(text)]).toEqual([slow, many]);
});

test.each([
  ['blocked: no', 'refused', true, true, 'Write refused: not accepted from this account or kind'],
  ['auth-required: who?', 'authentication-required', true, false, 'Write refused: authentication required'],
  ['pow: 20 bits', 'refused', true, true, 'Write refused: proof of work required'],
  ['rate-limited: wait', 'refused', false, false, 'Write refused: rate limited'],
  ['invalid: what?', 'refused', false, false, 'Write refused as invalid'],
  ['error: disk full', null, false, false, 'Write refused'],
  [
    'held: this relay asked this device to slow down',
    null,
    false,
    false,
    'Writes paused: the relay asked this device to slow down',
  ],
])('the person gets a readable text for "%s"', (reason, evidence, asStranger, asKnown, text) => {
  expect(readEvidenceOf(reason)).toBe(evidence);
  expect([refusesForGood(reason, false), refusesForGood(reason, true)]).toEqual([asStranger, asKnown]);
  expect(writeRefusalText(reason)).toBe(text);
});
