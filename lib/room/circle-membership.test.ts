/*
 * Checks that a kept membership record comes back from the parser unchanged, and that a damaged
 * one is refused as a whole. The fixtures grow out of one fixed secret and one fresh authority
 * key, so their parts agree with each other until a case breaks one of them.
 */
import { expect, test } from 'vitest';
import { toBase64url } from '../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../crypto/nostr-keys.ts';
import { circleAuthorityKey, circleMembershipEpoch, parseCircleMembership } from './circle-membership.ts';
import { deriveRoom } from './room-keys.ts';

const secret = new Uint8Array(32).fill(3);
const authoritySk = newSecretKey();
const authority = publicKeyOf(authoritySk);
/**
 * The room id comes from the same secret that is stored for epoch 0, because the parser refuses an
 * epoch secret that does not belong to the room.
 */
const bare = {
  v: 1,
  roomId: deriveRoom(secret).roomId,
  authority,
  current: { epoch: 0, secret: toBase64url(secret) },
};
const whole = {
  ...bare,
  invitation: { v: 4, bearer: toBase64url(secret), inviter: authority },
  authorityKey: toBase64url(authoritySk),
};

test('returns what was kept', () => {
  for (const record of [bare, whole]) expect(parseCircleMembership(record)).toEqual(record);
  expect(circleMembershipEpoch(whole)).toEqual({ epoch: 0, secret });
  expect(circleAuthorityKey(whole)).toEqual(authoritySk);
  expect(circleAuthorityKey(bare)).toBeNull();
});

test('refuses a record that is damaged anywhere', () => {
  const other = toBase64url(new Uint8Array(32).fill(4));
  // The inviter case uses the room id, which has the form of a key, so it is the comparison with
  // the authority that refuses it.
  const damaged: unknown[] = [
    null,
    [whole],
    { ...whole, more: 1 },
    { ...whole, v: 2 },
    { ...whole, authority: authority.toUpperCase() },
    { ...whole, current: { epoch: 0, secret: other } },
    { ...whole, current: { epoch: 1, secret: `${other}=` } },
    { ...whole, current: { ...whole.current, more: 1 } },
    { ...whole, invitation: { ...whole.invitation, inviter: bare.roomId } },
    { ...whole, invitation: { ...whole.invitation, v: 5 } },
    { ...whole, invitation: null },
    { ...whole, authorityKey: other },
    { ...whole, authorityKey: toBase64url(new Uint8Array(32)) },
  ];
  for (const record of damaged) {
    expect(parseCircleMembership(record)).toBeNull();
    // The reading functions parse the record again, so damage makes them throw where the parser
    // returns null.
    expect(() => circleMembershipEpoch(record)).toThrow(new TypeError('Invalid circle membership'));
  }
});
