/*
 * Holds the login proof to its rules with one event that was signed beforehand. The rows of a
 * table alter the event or the expectation and name what `verifyAuthEvent` must answer. A second
 * test lets `createLoginAuthEvent` ask a local signer, then one that hands back the stored event.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { PUBKEY_1, PUBKEY_2, SECRET_1 } from './login-fixture.ts';
import { createLoginAuthEvent, verifyAuthEvent } from './login-proof.ts';

const T = 1_700_000_000;
/**
 * `id` is a hash over the other fields except `sig`, and `sig` signs `id`, so a change to T or a
 * tag needs both made anew.
 */
const PROOF = {
  id: '328b19a1cc4c8c65435d6c6806721de7fb1b14bf1d847f5a5f7e9a7daa2a00a7',
  pubkey: PUBKEY_1,
  kind: 21236,
  created_at: T,
  tags: [
    ['challenge', 'ab'.repeat(32)],
    ['origin', 'https://app.example'],
    ['app', 'Quendle'],
  ],
  content: '',
  sig: 'bcc3eb1e0910f68783eaa7864f787a9cf195b489d796b26075646e83c6cb67e417958969c497bdd2ac569f04975afaae155ad8e089c1f717573335b45d8b4ae4',
};
const EXPECTED = {
  challenge: 'AB'.repeat(32),
  origin: 'https://app.example',
  appName: 'Quendle',
  pubkey: PUBKEY_1,
  nowMs: T * 1000,
};

test('a proof counts for its key, challenge, page and application, and for a few minutes', () => {
  const valid = { valid: true, pubkey: PUBKEY_1, createdAt: T };
  const at = (seconds: number) => ({ nowMs: (T + seconds) * 1000 });
  // Changes to the event, changes to the expectation, result. With kind 1 the id no longer fits
  // either, yet the kind is checked first. An age of 300 seconds still passes, 301 does not.
  for (const [changes, expected, result] of [
    [{}, {}, valid],
    [{ id: PROOF.id.toUpperCase(), sig: PROOF.sig.toUpperCase() }, {}, valid],
    [{}, at(300), valid],
    [{}, at(301), 'too-old'],
    [{}, at(-60), valid],
    [{}, at(-61), 'in-the-future'],
    [{}, { challenge: 'ac'.repeat(32) }, 'challenge-mismatch'],
    [{}, { origin: 'https://app.example/' }, 'origin-mismatch'],
    [{}, { appName: 'Plosket' }, 'app-mismatch'],
    [{}, { pubkey: PUBKEY_2 }, 'pubkey-mismatch'],
    [{ content: 'x' }, {}, 'invalid-event-id'],
    [{ sig: PROOF.sig.replace(/.$/, '5') }, {}, 'invalid-signature'],
    [{ kind: 1 }, {}, 'wrong-kind'],
    [{ tags: [null] }, {}, 'malformed-event'],
  ] as const) {
    const check = verifyAuthEvent({ ...PROOF, ...changes }, { ...EXPECTED, ...expected });
    expect(check).toEqual(typeof result === 'string' ? { valid: false, error: result } : result);
  }
  // Spreading null into PROOF would leave PROOF unchanged, so null needs its own call.
  expect(verifyAuthEvent(null, EXPECTED)).toEqual({ valid: false, error: 'malformed-event' });
});

test('a signer that answers with something else gives no proof', async () => {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const request = { appName: 'Quendle', origin: 'https://app.example', clock: createFakeClock() };
  expect((await createLoginAuthEvent(signer, request)).tags[2]).toEqual(['app', 'Quendle']);

  // Its signature holds, but its challenge is not the random one drawn for this call.
  const replayed = { ...signer, signEvent: async () => PROOF };
  await expect(createLoginAuthEvent(replayed, request)).rejects.toThrow('auth-event-invalid:challenge-mismatch');
});
