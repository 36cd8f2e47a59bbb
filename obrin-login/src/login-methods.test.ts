/*
 * Tests which ways to sign in are offered, how they are grouped, and under what words they appear.
 * A small helper joins each group into one string, so that an expectation shows members and order
 * at once.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_ADVANCED_METHODS,
  DEFAULT_LOGIN_METHODS,
  methodChoice,
  methodLabel,
  readLoginMethods,
} from './login-methods.ts';
import type { LoginMethod } from './login-types.ts';

const choice = (methods: readonly LoginMethod[], { mobile = false, without = [] as LoginMethod[] } = {}) => {
  const { plain, advanced, primary } = methodChoice({
    methods,
    advancedMethods: DEFAULT_ADVANCED_METHODS,
    mobile,
    // Everything counts as available unless a case lists it in without.
    isAvailable: (method) => !without.includes(method),
  });
  return [plain.join(' '), advanced.join(' '), primary];
};

test('what can be used here is offered, and one way stands out', () => {
  const advanced = 'bunker nostrconnect nsec';
  const computer = choice(DEFAULT_LOGIN_METHODS, { without: ['nip07', 'amber'] });
  expect(computer).toEqual(['remote-obrin local-obrin', advanced, 'remote-obrin']);
  const phone = choice(DEFAULT_LOGIN_METHODS, { mobile: true, without: ['nip07'] });
  // The first one shown is amber, yet local-obrin stands out, as the preferred way on a phone.
  expect(phone).toEqual(['amber remote-obrin local-obrin', advanced, 'local-obrin']);
  // With no plain way left, the advanced one becomes primary.
  expect(choice(['bunker'])).toEqual(['', 'bunker', 'bunker']);
  expect(choice(['amber', 'nsec'], { without: ['amber', 'nsec'] })).toEqual(['', '', undefined]);
});

test('callers may use the older names, and their own words', () => {
  // 'redirect' and 'local-obrin' mean the same way and give one entry; the unknown name is
  // dropped.
  expect(readLoginMethods(['redirect', 'local-obrin', 'smoke signals', 'qr'])).toEqual(['local-obrin', 'remote-obrin']);
  const labels = { amber: { title: 'Sign in with Amber', hint: 'Android signer (NIP-55)' } };
  expect(methodLabel('amber', { mobile: true, labels })).toEqual(labels.amber);
  expect(methodLabel('remote-obrin', { mobile: true }).title).toBe('Use another device');
});
