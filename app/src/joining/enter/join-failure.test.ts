import { expect, test } from 'vitest';
import { CredentialExpiredError } from '../../../../lib/room/errors.ts';
import { joinFailure } from './join-failure.ts';

test.each([
  ['nip46-sign_event-timeout', /^Your signer did not answer\. .*then join again\.$/],
  ['nip46-sign_event-publish-failed', /^Your signer’s relay could not be reached\./],
])('%s is no word for a person', (code, text) => {
  expect(joinFailure(new Error(code)).text).toMatch(text);
});

test('only this device’s own pass can run out, whatever a server calls expired', () => {
  expect(joinFailure(new CredentialExpiredError('device credential rejected: expired')).passRanOut).toBe(true);
  const failure = joinFailure(new Error('blocked: your subscription has expired'));
  expect(failure).toEqual({ text: expect.stringContaining('your subscription has expired') });
});
