/**
 * Fixed texts that go into every derivation and signature of the room protocol, so that no key or signature can be taken
 * for another. The version belongs to the label, not to the program.
 */
export const LABEL_NAMESPACE = 'quendle/';

export const LABELS = {
  roomId: 'quendle/v1/room-id',
  roomKey: 'quendle/v1/room-key',
  epochId: 'quendle/v1/epoch-id',
  epochKey: 'quendle/v1/epoch-key',
  epochCommitment: 'quendle/v1/epoch-commit',
  epochRequestKey: 'quendle/v1/epoch-request-key',
  memberEpochRequestKey: 'quendle/v1/member-epoch-request-key',
  channelId: 'quendle/v1/channel-id',
  channelKey: 'quendle/v1/channel-key',
  mediaKey: 'quendle/v1/media-key',
  rozudov: 'quendle/v1/rozudov',
  invitationId: 'quendle/v2/invitation-id',
  invitationRequestKey: 'quendle/v2/invitation-request-key',
  ownerApprovedInvitationId: 'quendle/v8/invitation-id',
  ownerApprovedInvitationRequestKey: 'quendle/v8/invitation-request-key',
  groupInvitationKey: 'quendle/v3/group-invitation-key',
} as const;
