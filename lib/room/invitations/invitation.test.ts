/*
 * Pins the derived identifiers and keys to fixed hex values, so a change to a label, an input or
 * the derivation shows up as a failure. It then checks the errors for invitations that don't fit a
 * derivation, and the choice of authority. A fixed bearer and inviter feed the first two tests,
 * while the last one makes random invitations.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { createRoomInvitation, invitationAuthority, type RoomInvitation, roomInvitation } from './invitation.ts';
import { deriveGroupInvitationKey, deriveInvitationId, deriveInvitationRequestKey } from './invitation-keys.ts';

/**
 * Gives the bytes 64 to 95: the 32 that a bearer must have, and the same in each run.
 */
const bearer = Uint8Array.from({ length: 32 }, (_, index) => 64 + index);
const inviter = '1b84c5567b126440995d3ed5aaba0565d71e1834604819ff9c17f5e9d5dd078f';
const ownerApprovedRoom = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';

test('every program derives the same identifier and keys from a link', () => {
  const group = roomInvitation(bearer, inviter, true);
  // roomInvitation takes no room id, so the spread adds it. Upper case passes the any-case check,
  // and fromHex turns the text into bytes before it is hashed.
  const approved = { ...roomInvitation(bearer, inviter), ownerApprovedRoom: ownerApprovedRoom.toUpperCase() };
  expect({
    id: deriveInvitationId(group),
    groupKey: toHex(deriveGroupInvitationKey(group)),
    requestKey: toHex(deriveInvitationRequestKey(roomInvitation(bearer, inviter))),
    approvedId: deriveInvitationId(approved),
    approvedRequestKey: toHex(deriveInvitationRequestKey(approved)),
  }).toEqual({
    id: 'f314c1f48a47a4557a042a372668af4748ae6e84d61c51eff374cd81b89536fa',
    groupKey: 'f989e85e5cd67d18d84ea921087ab5225fa5b4ac85c6fe789ea8119b7d850c88',
    requestKey: 'ee48193a09182dbdf50faf4dadd7fcf3b803fa921a441c25142e38bf473d2f5f',
    approvedId: '1cc4aa960c0bd8c582875d2d03465a6b0247dc6b1ed036223603d1fbc46d9efd',
    approvedRequestKey: 'a7ba2bb3322365bd8c81c3c41aed5c82bd0fdf50667b1d76aaccac04ebc43aa1',
  });
});

test('an invitation of the wrong type gives no key', () => {
  const plain = roomInvitation(bearer, inviter);
  // Each call is wrapped in a function, so that it throws inside expect and not while the list is
  // built.
  const derivations: [() => unknown, string][] = [
    [() => deriveGroupInvitationKey(plain), 'a persistent group invitation is required'],
    [() => deriveInvitationId({ ...plain, bearer: bearer.subarray(1) }), 'invitation bearer must be 32 bytes'],
    [() => roomInvitation(bearer, inviter.slice(1)), 'inviter pubkey must be 32-byte hex'],
  ];
  // With ownerApprovedRoom set, either field alone is enough for a refusal, even an authority
  // equal to the inviter.
  const others: Partial<RoomInvitation>[] = [{ persistent: true }, { authority: inviter }];
  for (const other of others) {
    const derive = () => deriveInvitationId({ ...plain, ownerApprovedRoom, ...other });
    derivations.push([derive, 'an owner-approved invitation must name its own room authority']);
  }
  for (const [derive, message] of derivations) expect(derive).toThrow(message);
});

test('each new invitation is different, and its inviter is the authority unless it names another', () => {
  // Without ownerApprovedRoom only the bearer and a label go into the id, so the ids differ
  // through the random bearers and not through the inviter keys.
  const [one, other] = [createRoomInvitation(true), createRoomInvitation(true)];
  expect(deriveInvitationId(one.invitation)).not.toBe(deriveInvitationId(other.invitation));
  expect(invitationAuthority(one.invitation)).toBe(one.invitation.inviter);
  expect(invitationAuthority({ ...one.invitation, authority: inviter })).toBe(inviter);
});
