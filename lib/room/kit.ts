// What of the room protocol boards and agents build upon, in one place. Rooms themselves import each file directly.

export { boundedEventVerifier, verifyEventUncached } from '../nostr/event-verifier.ts';
export {
  canonicalAdmins,
  canonicalChannels,
  signAdmins,
  signChannels,
  verifyAdmins,
  verifyChannels,
} from './access/signed-lists.ts';
export {
  type CircleMembership,
  circleAuthorityKey,
  circleMembershipEpoch,
  parseCircleMembership,
} from './circle-membership.ts';
export {
  createDeviceCredential,
  PERSON_CREDENTIAL_MAX_SECONDS,
  RestampedCredentialExpiryError,
  verifyDeviceCredential,
} from './credentials/device-credential.ts';
export { generateDeviceKeys, localIdentity } from './credentials/local-identity.ts';
export { createSubKeyCertificate, verifySubKeyCertificate } from './credentials/sub-key-certificate.ts';
export { EpochFollower, type EpochFollowerNeeds, type EpochTransition } from './epochs/epoch-follower.ts';
export { hostRoomEpoch } from './epochs/epoch-host.ts';
export { recentPastEpochs } from './epochs/past-epochs.ts';
export { peekRekeyEvent } from './epochs/rekey-reader.ts';
export { encodeRekeyEvent, generateEpochSecret } from './epochs/rekey-writer.ts';
export {
  decodeRekeyEnvelope,
  decodeRekeyEventWithSigner,
  isRekeyCandidate,
  type StrictRekey,
} from './epochs/strict-rekey-reader.ts';
export { RekeySignerError } from './errors.ts';
export { checkRoomEnd } from './events/expiration.ts';
export { assertCompleteStoredQuery, type StoredQuery, type StoredQueryOutcome } from './events/stored-query.ts';
export { hexEquals } from './hex.ts';
export { type AppObject, MAX_EPOCH_INVITATION_APP_BYTES } from './invitations/app-object.ts';
export { requestEpochAdmission } from './invitations/epoch-admission.ts';
export {
  decodeEpochInvitation,
  type EpochInvitation,
  type EpochWelcome,
  encodeEpochInvitation,
  epochInvitation,
  prepareEpochInvitation,
} from './invitations/epoch-invitation.ts';
export { encodeEpochInvitationLink, parseEpochInvitationLink } from './invitations/epoch-invitation-link.ts';
export { requestPersistentRoomAdmission } from './invitations/group-admission.ts';
export { encodePersistentInvitation } from './invitations/group-invitation.ts';
export { createRoomInvitation } from './invitations/invitation.ts';
export { hostRoomInvitation } from './invitations/invitation-host.ts';
export { deriveInvitationId } from './invitations/invitation-keys.ts';
export { decodeInvitationRequest } from './invitations/join-request.ts';
export { createLiveAdmissions } from './invitations/live-admission.ts';
export { readLiveDescriptor } from './invitations/live-admission-wire.ts';
export { decodeInvitationRetirementNotice, encodeInvitationRetirement } from './invitations/retirement.ts';
export { KINDS } from './kinds.ts';
export { encodeRoomLink, parseRoomLink } from './links/room-link.ts';
export { sanitiseDisplayName } from './names.ts';
export {
  deriveChannel,
  deriveEpoch,
  deriveRoom,
  deriveScoped,
  type EpochKey,
  generateRoomSecret,
} from './room-keys.ts';
export { createRoomSession, type RoomSession } from './session/room-session.ts';
