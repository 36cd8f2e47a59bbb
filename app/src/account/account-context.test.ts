import { expect, test, vi } from 'vitest';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import { type Account, createAccountContext } from './account-context.ts';

const signer = createLocalSignerFromNsec(SECRET_1);
const NO_MEMORY = { read: () => null, write() {}, forget() {} };
const ACCOUNT = { pubkey: signer.pubkey, method: 'nsec', signer } as Account;

test('the next account waits until everything of the one before has closed, last opened first', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const account = createAccountContext(NO_MEMORY);
  const told: string[] = [];
  await account.replace(ACCOUNT);
  account.onChange(() => told.push(account.current ? 'signed in' : 'signed out'));
  const { life } = account;
  life.onClose(() => told.push('sync'));
  life.onClose(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    told.push('inbox');
    throw new Error('Its relay is gone.');
  });

  const replaced = account.replace(ACCOUNT);
  expect([account.current, life.current()]).toEqual([null, false]);
  await replaced;
  expect(told).toEqual(['signed out', 'inbox', 'sync', 'signed in']);
  expect(Object.isFrozen(account.current)).toBe(true);
});
