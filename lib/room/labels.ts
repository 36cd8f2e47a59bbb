/**
 * The beginning of fixed texts that go into every derivation and signature of the room protocol, so that no key or signature
 * can be taken for another. The version belongs to the label, not to the program.
 */
export const LABEL_NAMESPACE = 'quendle/';

export const LABELS = {
  roomId: 'quendle/v1/room-id',
  roomKey: 'quendle/v1/room-key',
  epochId: 'quendle/v1/epoch-id',
  epochKey: 'quendle/v1/epoch-key',
  epochCommitment: 'quendle/v1/epoch-commit',
  epochRequest: 'quendle/v1/epoch-request',
  epochRequestKey: 'quendle/v1/epoch-request-key',
  memberEpochRequestKey: 'quendle/v1/member-epoch-request-key',
  channelId: 'quendle/v1/channel-id',
  channelKey: 'quendle/v1/channel-key',
  mediaKey: 'quendle/v1/media-key',
  rozudov: 'quendle/v1/rozudov',
  admins: 'quendle/v1/admins',
  channels: 'quendle/v1/channels',
  invitationId: 'quendle/v2/invitation-id',
  invitationRequestKey: 'quendle/v2/invitation-request-key',
  ownerApprovedInvitationId: 'quendle/v8/invitation-id',
  ownerApprovedInvitationRequestKey: 'quendle/v8/invitation-request-key',
  groupInvitationKey: 'quendle/v3/group-invitation-key',
  epochInvitationKey: 'quendle/v4/group-invitation-key',
  invitationDelegation: 'quendle/v2/invitation-delegation',
  invitationAccountProof: 'quendle/v2/invitation-account-proof',
  liveAdmissionRequestKey: 'quendle/v1/persistent-live/request-key',
  pairing: 'quendle/v1/pairing',
  readPositionId: 'quendle/v1/read-position-id',
  rosterEnvelope2: 'quendle/v1/roster-envelope-2',
  callBell: 'quendle/v1/call-bell',
  callBellKey: 'quendle/v1/call-bell-key',
  callBellTag: 'quendle/v1/call-bell-tag',
  assistedPair: 'quendle/v1/assisted-pair',
  verify: 'quendle/v1/verify',
  agentOwner: 'quendle/v1/agent-owner',
} as const;
