import { expect, test } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { extendDelegation } from '../../../../lib/room/invitations/delegation.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { delegatedAdmission, keepDelegatedAdmission } from './delegated-admission.ts';

test('whoever was let in by somebody comes back without asking, for half a day', () => {
  const store = personInMemory();
  const now = 1_800_000_000;
  const { invitation, inviterSk } = createRoomInvitation();
  const [secret, delegateSk] = [generateRoomSecret(), newSecretKey()];
  const link = {
    invitation: deriveInvitationId(invitation),
    room: deriveRoom(secret).roomId,
    delegate: publicKeyOf(delegateSk),
  };
  const admission = { secret, epoch: 2, delegate: { delegateSk, chain: extendDelegation([], link, inviterSk, now) } };
  keepDelegatedAdmission(store, invitation, admission, now);
  expect(delegatedAdmission(store, invitation, now + 43_199)).toEqual(admission);
  expect(delegatedAdmission(store, createRoomInvitation().invitation, now)).toBeNull();
  expect(delegatedAdmission(store, invitation, now + 43_200)).toBeNull();
  expect(store.keys()).toEqual([]);
});
