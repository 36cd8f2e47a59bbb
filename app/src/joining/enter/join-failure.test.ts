import { expect, test } from 'vitest';
import { CredentialExpiredError } from '../../../../lib/room/errors.ts';
import { joinFailure } from './join-failure.ts';

test('only this device’s own pass can run out, whatever a server calls expired', () => {
  expect(joinFailure(new CredentialExpiredError('device credential rejected: expired')).passRanOut).toBe(true);
  const failure = joinFailure(new Error('blocked: your subscription has expired'));
  expect(failure).toEqual({ text: expect.stringContaining('your subscription has expired') });
});
