/*
 * Pins down which stored sign-in records the strict inspection accepts and which it refuses.
 * Records are given as short field names with their texts, and the helper turns them into the
 * entries of a storage snapshot. SESSION passes in CONTEXT, and each refusal case departs from
 * that pair in its records or its context. All refusals carry the same message, so a green case
 * shows that something refused, not which check did.
 */
import { expect, test } from 'vitest';
import { inspectStoredLogin, type LoginContext } from './inspect-stored-login.ts';
import { OBRIN_LOGIN_KEYS } from './login-storage.ts';

const P1 = '79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798';
const P2 = 'c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5';
const CHALLENGE = 'ab'.repeat(32);
/**
 * Id and signature belong to exactly these values: changing the time, a tag or the content here
 * breaks every case that expects SESSION to pass.
 */
const PROOF = {
  id: '328b19a1cc4c8c65435d6c6806721de7fb1b14bf1d847f5a5f7e9a7daa2a00a7',
  pubkey: P1,
  kind: 21236,
  created_at: 1700000000,
  tags: [
    ['challenge', CHALLENGE],
    ['origin', 'https://app.example'],
    ['app', 'Quendle'],
  ],
  content: '',
  sig: 'bcc3eb1e0910f68783eaa7864f787a9cf195b489d796b26075646e83c6cb67e417958969c497bdd2ac569f04975afaae155ad8e089c1f717573335b45d8b4ae4',
};
/**
 * No account is named here, so the account check runs only in the cases that add one.
 */
const CONTEXT: LoginContext = { kind: 'browser', origin: 'https://app.example', appName: 'Quendle' };
/**
 * Spread after SESSION, this replaces its method and adds the two fields that a remote signer
 * needs.
 */
const BUNKER = {
  method: 'bunker',
  bunkerUri: `bunker://${P2}?relay=wss%3A%2F%2Fr.example%2F&secret=one`,
  bunkerClientSk: '1'.repeat(64),
};
const QUESTION = { challenge: CHALLENGE, origin: CONTEXT.origin, appName: 'Quendle' };

type Values = Partial<Record<keyof typeof OBRIN_LOGIN_KEYS, string>>;
const SESSION: Values = { pubkey: P1, method: 'nip07', authEvent: JSON.stringify(PROOF) };

const inspect = (values: Values, context: Partial<LoginContext> = {}) =>
  inspectStoredLogin(
    Object.entries(values).map(([name, text]) => [OBRIN_LOGIN_KEYS[name as keyof Values], text]),
    { ...CONTEXT, ...context },
  );

test('a sign-in that this program wrote passes, whatever its age', () => {
  expect(inspect(SESSION, { account: P1 })).toMatchObject({ sessions: 1, clientKeys: 0 });
  expect(inspect({ ...SESSION, ...BUNKER, expiresAt: '1800000000000' })).toMatchObject({ sessions: 1 });
  // A creation time of 5 is enough, because the inspection asks only for a whole number and not
  // for a recent one.
  const pendingRedirect = JSON.stringify({ ...QUESTION, createdAt: 5 });
  const relays = { relayUrl: 'wss://r.example', relayUrls: ['wss://r.example', 'wss://s.example'] };
  const pendingRelayAuth = JSON.stringify({ ...QUESTION, ...relays, sessionSkHex: '2'.repeat(64), issuedAt: 5 });
  const counts = { sessions: 0, clientKeys: 1, pendingRedirects: 1, pendingRelayAuths: 1 };
  expect(inspect({ clientSk: '1'.repeat(64), pendingRedirect, pendingRelayAuth })).toEqual(counts);
});

/**
 * Adds tags but keeps the old id and signature.
 */
const tags = (...more: string[][]) => JSON.stringify({ ...PROOF, tags: [...PROOF.tags, ...more] });

// The forged proof claims a time one second later than the signed one. The odd end is
// 1800000000000 with a leading zero: the same number, but not the way it would be written.
test.each<[string, Values, Partial<LoginContext>?]>([
  ['of another account', SESSION, { account: P2 }],
  ['for another page', SESSION, { origin: 'https://other.example' }],
  ['for another program', SESSION, { appName: 'Plosket' }],
  ['in the storage of a single tab', SESSION, { kind: 'tab' }],
  ['with a key that its proof does not name', { ...SESSION, pubkey: P2 }],
  ['with a forged proof', { ...SESSION, authEvent: JSON.stringify({ ...PROOF, created_at: 1700000001 }) }],
  ['with more in its proof than belongs there', { ...SESSION, authEvent: JSON.stringify({ ...PROOF, more: 1 }) }],
  ['with two challenges', { ...SESSION, authEvent: tags(['challenge', CHALLENGE]) }],
  ['with an end in an odd form', { ...SESSION, expiresAt: '01800000000000' }],
  ['of a remote signer without its key', { ...SESSION, ...BUNKER, bunkerClientSk: '0'.repeat(64) }],
  ['of a remote signer on a web page', { ...SESSION, ...BUNKER, bunkerUri: `bunker://${P2}?relay=https://r.example` }],
  ['of an extension with a remote signer', { ...SESSION, bunkerUri: BUNKER.bunkerUri }],
])('a sign-in %s is refused', (_what, values, context) => {
  expect(() => inspect(values, context)).toThrow('Protected browser storage could not be verified.');
});
