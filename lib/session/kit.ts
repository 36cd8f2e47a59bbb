// The parts of the room protocol on which boards and agents build. The code of rooms imports each file directly.

export { boundedEventVerifier, verifyEventUncached } from '../nostr/event-verifier.ts';
export {
  canonicalAdmins,
  canonicalChannels,
  signAdmins,
  signChannels,
  verifyAdmins,
  verifyChannels,
} from '../room/access/signed-lists.ts';
export {
  type CircleMembership,
  circleAuthorityKey,
  circleMembershipEpoch,
  parseCircleMembership,
} from '../room/circle-membership.ts';
export { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
export { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
export { issuePersonCredential } from '../room/credentials/person-credential.ts';
export { createSubKeyCertificate, verifySubKeyCertificate } from '../room/credentials/sub-key-certificate.ts';
export { EpochFollower, type EpochFollowerNeeds, type EpochTransition } from '../room/epochs/epoch-follower.ts';
export { hostRoomEpoch } from '../room/epochs/epoch-host.ts';
export { recentPastEpochs } from '../room/epochs/past-epochs.ts';
export { peekRekeyEvent } from '../room/epochs/rekey-reader.ts';
export { encodeRekeyEvent, generateEpochSecret } from '../room/epochs/rekey-writer.ts';
export {
  decodeRekeyEnvelope,
  decodeRekeyEventWithSigner,
  isRekeyCandidate,
  type StrictRekey,
} from '../room/epochs/strict-rekey-reader.ts';
export { RekeySignerError } from '../room/errors.ts';
export { checkRoomEnd } from '../room/events/expiration.ts';
export { assertCompleteStoredQuery, type StoredQuery, type StoredQueryOutcome } from '../room/events/stored-query.ts';
export { hexEquals } from '../room/hex.ts';
export { type AppObject, MAX_EPOCH_INVITATION_APP_BYTES } from '../room/invitations/app-object.ts';
export { requestEpochAdmission } from '../room/invitations/epoch-admission.ts';
export {
  decodeEpochInvitation,
  type EpochInvitation,
  type EpochWelcome,
  encodeEpochInvitation,
  epochInvitation,
  prepareEpochInvitation,
} from '../room/invitations/epoch-invitation.ts';
export { encodeEpochInvitationLink, parseEpochInvitationLink } from '../room/invitations/epoch-invitation-link.ts';
export { requestPersistentRoomAdmission } from '../room/invitations/group-admission.ts';
export { encodePersistentInvitation } from '../room/invitations/group-invitation.ts';
export { createRoomInvitation } from '../room/invitations/invitation.ts';
export { hostRoomInvitation } from '../room/invitations/invitation-host.ts';
export { deriveInvitationId, deriveInvitationRequestKey } from '../room/invitations/invitation-keys.ts';
export { decodeInvitationRequest } from '../room/invitations/join-request.ts';
export { createLiveAdmissions } from '../room/invitations/live-admission.ts';
export { readLiveDescriptor } from '../room/invitations/live-admission-wire.ts';
export { decodeInvitationRetirementNotice, encodeInvitationRetirement } from '../room/invitations/retirement.ts';
export { KINDS } from '../room/kinds.ts';
export { decodeJoinUrl, encodeJoinUrl, encodeRoomLink, parseRoomLink } from '../room/links/room-link.ts';
export { sanitiseDisplayName } from '../room/names.ts';
export {
  deriveChannel,
  deriveEpoch,
  deriveRoom,
  deriveScoped,
  type EpochKey,
  generateRoomSecret,
} from '../room/room-keys.ts';
export { createRoomSession, type RoomSession } from './room-session.ts';
