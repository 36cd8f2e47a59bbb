import { expect, test } from 'vitest';
import { LIST_FAILURES, listFailureOf } from './refusals.ts';

test.each([
  ['Your signer is away. Open or unlock it, then try again.', 'Sign in again'],
  ['nip46-nip44_decrypt-timeout', 'Your signer didn’t answer.'],
  ['User rejected', 'Your signer declined.'],
  ['Stash request timed out', 'The file server or the relays didn’t answer.'],
])('a board list that is not updated because of "%s" names what failed', (message, text) => {
  expect(LIST_FAILURES[listFailureOf(new Error(message))]).toContain(text);
});
