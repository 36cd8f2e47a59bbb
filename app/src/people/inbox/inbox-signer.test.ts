import { expect, test } from 'vitest';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { SECRET_1 } from '../../../../obrin-login/src/login-fixture.ts';
import { SIGNER_REFUSAL } from '../../../../obrin-login/src/remote/nip46-messages.ts';
import type { Nip46RequestGuard } from '../../../../obrin-login/src/remote/remote-types.ts';
import type { Account } from '../../account/account-context.ts';
import { inboxSigner } from './inbox-signer.ts';

const answer = (message: string) => Object.assign(new Error(message), { name: SIGNER_REFUSAL });

test.each([
  ['bunker', new Error('nip46-nip44_decrypt-timeout'), 'trouble'],
  ['bunker', new Error('nip46-nip44_decrypt-publish-failed'), 'trouble'],
  ['bunker', answer('database is locked'), 'unclear'],
  ['bunker', answer('Permission denied'), 'refused'],
  ['nip07', new Error('Receiving end does not exist'), 'trouble'],
  ['nip07', new Error('User rejected'), 'refused'],
  ['nip07', new Error('invalid MAC'), 'unclear'],
  ['nsec', new Error('invalid MAC'), 'copy'],
] as const)('a %s that fails with %s: %s', (method, failure, expected) => {
  const local = createLocalSignerFromNsec(SECRET_1);
  const signer = { ...local, method, ...(method === 'bunker' && { nip46: {} }) };
  let current: Account | null = { pubkey: local.pubkey, method, signer } as Account;
  const needs = { current: () => current, nowMs: () => 0, openSocket: () => ({}) as never };
  const opens = inboxSigner(current, needs);
  expect(opens?.judge(failure)).toBe(expected);
  // whoever signs out meanwhile has said nothing about the message
  current = null;
  expect(opens?.judge(failure)).toBe('trouble');
});

test('an answer that is no layer of a message says nothing about the copy, whatever its words are', async () => {
  const local = createLocalSignerFromNsec(SECRET_1);
  const decryptNip44Guarded = (_peer: string, _payload: string, { start }: Nip46RequestGuard) =>
    start(async () => 'Permission denied');
  const signer = { ...local, method: 'bunker', nip46: { decryptNip44Guarded } };
  const account = { pubkey: local.pubkey, method: 'bunker', signer } as unknown as Account;
  const opens = inboxSigner(account, { current: () => account, nowMs: () => 0, openSocket: () => ({}) as never });
  const failure = await opens?.decrypt(local.pubkey, '').catch((error) => error);
  expect(opens?.judge(failure)).toBe('unclear');
});
