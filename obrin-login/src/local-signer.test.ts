/*
 * Tests the signer that holds a pasted private key: which forms of key it reads, how it refuses
 * the rest, and what it does before and after closing. Keys with known public keys come from the
 * shared fixture, so results are compared with fixed values and no relay or extension is needed.
 */
import { expect, test } from 'vitest';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { NSEC_1, PUBKEY_1, PUBKEY_2, SECRET_1 } from './login-fixture.ts';

/**
 * Opens with the password 'nostr' to the secret below, which is how the first test can compare the
 * two.
 */
const NCRYPTSEC =
  'ncryptsec1qgg9947rlpvqu76pj5ecreduf9jxhselq2nae2kghhvd5g7dgjtcxfqtd67p9m0w57lspw8gsq6yphnm8623nsl8xn9j4jdzz84zm3frztj3z7s35vpzmqf6ksu8r89qk5z2zxfmu5gv8th8wclt0h4p';
const NCRYPTSEC_SECRET = '3501454135014541350145413501453fefb02227e449e57cf4d3a3ce05378683';

test('a key may be pasted as nsec, as hex in either case, or protected by a password', () => {
  expect(createLocalSignerFromNsec(` ${NSEC_1}\n`).pubkey).toBe(PUBKEY_1);
  const plain = createLocalSignerFromNsec(NCRYPTSEC_SECRET.toUpperCase());
  expect(plain.pubkey).toBe(createLocalSignerFromNsec(NCRYPTSEC_SECRET).pubkey);
  expect(createLocalSignerFromNsec(` ${NCRYPTSEC.toUpperCase()}`, 'nostr').pubkey).toBe(plain.pubkey);
});

test('what is no key is refused, and the refusal never repeats what was pasted', () => {
  // An nsec in capitals fails because its prefix is matched in lower case, unlike that of an
  // ncryptsec. The replaced ending spoils the checksum, and the sliced key has 63 digits instead
  // of 64.
  for (const [text, password, failure] of [
    ['  ', '', 'empty-nsec'],
    [NSEC_1.toUpperCase(), '', 'invalid-nsec-format'],
    [NSEC_1.replace('smhltgl', 'smhltgq'), '', 'invalid-nsec-format'],
    ['npub10xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqpkge6d', '', 'invalid-nsec-format'],
    [SECRET_1.slice(1), '', 'invalid-nsec-format'],
    ['0'.repeat(64), '', 'invalid-pubkey-from-nsec'],
    [NCRYPTSEC, '', 'password-required'],
    [NCRYPTSEC, 'wrong', 'wrong-password-or-invalid-ncryptsec'],
    [`${NCRYPTSEC}q`, 'nostr', 'wrong-password-or-invalid-ncryptsec'],
  ] as const) {
    // Given an error object, toThrow compares the message. The second argument of expect names the
    // failing case.
    expect(() => createLocalSignerFromNsec(text, password), text).toThrow(new Error(failure));
  }
});

test('it signs and encrypts as the person until it is closed', async () => {
  const [one, two] = [createLocalSignerFromNsec(SECRET_1), createLocalSignerFromNsec(`${'0'.repeat(63)}2`)];
  for (const version of ['nip04', 'nip44'] as const) {
    const payload = await one[version]?.encrypt(PUBKEY_2, 'for two');
    // Each side uses its own secret and the other's public key, so this holds only if both derive
    // the same shared key.
    expect(await two[version]?.decrypt(PUBKEY_1, String(payload))).toBe('for two');
  }

  const event = { kind: 1, created_at: 0, tags: [], content: '' };
  expect(await one.signEvent(event)).toMatchObject({ ...event, pubkey: PUBKEY_1 });
  await one.close();
  // Closing wipes the key bytes, so signing and both kinds of encryption must fail from here on.
  await expect(one.signEvent(event)).rejects.toThrow();
  await expect(one.nip04?.encrypt(PUBKEY_2, 'too late')).rejects.toThrow();
  await expect(one.nip44?.encrypt(PUBKEY_2, 'too late')).rejects.toThrow();
});
