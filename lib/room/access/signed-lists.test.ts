/*
 * Checks that signed lists verify regardless of order, case and repeats, and fail once the signed
 * content or the authority changes. Both kinds of list share one authority, room and epoch.
 */
import { expect, test } from 'vitest';
import { fromHex } from '../../crypto/bytes.ts';
import { publicKeyOf, verifyDigest } from '../../crypto/nostr-keys.ts';
import { canonicalChannels, signAdmins, signChannels, verifyAdmins, verifyChannels } from './signed-lists.ts';

/**
 * Sets only the last byte, so small numbers give different 32-byte secret keys.
 */
const keyOf = (last: number) => new Uint8Array(32).fill(last, 31);
const authoritySk = keyOf(1);
const authority = publicKeyOf(authoritySk);
const roomId = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const [ann, ben] = [publicKeyOf(keyOf(3)), publicKeyOf(keyOf(2))];
const list = { roomId, epoch: 1 };

test('a list of admins is valid for one room and epoch, whatever its order', () => {
  const sig = signAdmins({ ...list, admins: [ann, ben.toUpperCase(), ann], authoritySk });
  // computed with other libraries
  const digest = fromHex('2a08ed8654ebd98a7bb70f0a7afac8db56f4196b0a844e3ba67dc41953643c93');
  expect(verifyDigest(sig, digest, authority)).toBe(true);
  const signed = { ...list, admins: [ben, ann], sig, authority };
  expect(verifyAdmins(signed)).toBe(true);
  // Malformed values must give false too, although reading them throws inside: 'nobody' is no key,
  // and the shortened signature has 126 digits instead of 128.
  const changes: object[] = [
    { epoch: 2 },
    { epoch: 1_000_001 },
    { roomId: ann },
    { admins: [ann] },
    { admins: [ann, ben, 'nobody'] },
    { sig: sig.slice(2) },
    { authority: ann },
  ];
  for (const change of changes) expect(verifyAdmins({ ...signed, ...change })).toBe(false);
});

test('channel names cannot be confused with each other', () => {
  expect(canonicalChannels(['b', 'a', 'b'])).toEqual(['a', 'b']);
  // A name has at most 64 characters, so 65 is one too many. The pattern's end does not match
  // before a final line break, so 'a\n' fails.
  for (const name of ['General', '-a', '', 'a'.repeat(65), 'a\n', 7]) {
    expect(() => canonicalChannels([name])).toThrow(`bad channel name: ${name}`);
  }
  expect(() => canonicalChannels(['minutes'])).toThrow('reserved channel name: minutes');
  const sig = signChannels({ ...list, channels: ['b', 'a'], authoritySk });
  expect(verifyChannels({ ...list, channels: ['a', 'b'], sig, authority })).toBe(true);
  expect(verifyChannels({ ...list, channels: ['a', 'b', 'agents'], sig, authority })).toBe(false);
  // An empty admin list is well formed, so this gets as far as the signature, which covers another
  // label and other entries.
  expect(verifyAdmins({ ...list, admins: [], sig, authority })).toBe(false);
});
