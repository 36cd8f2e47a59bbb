/*
 * Carries an invitation from the admin's request to the opened answer. The inviter builds a
 * context, has its digest signed and keeps the result in the group. The guest checks it, seals a
 * key package under a key from the shared secret, and starts a state that waits for its Welcome;
 * the inviter derives the same key and opens the answer. Both sides begin with
 * `inspectAdminInvitation` and use the exact context bytes it returns, for the key as well as the
 * seal, so these must never be encoded anew in between.
 */
import { decodeKeyPackage, encodeKeyPackage } from 'ts-mls/keyPackage.js';
import { fromHex, toHex, wipe } from '../../crypto/bytes.ts';
import { hkdfSha256, sha256 } from '../../crypto/hash.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { openBytes, sealBytes } from '../../crypto/secret-box.ts';
import { CanonicalReader, FormatError } from '../formats/canonical-reader.ts';
import { encodeCanonical, fields } from '../formats/canonical-writer.ts';
import {
  type AdminInvitationContext,
  adminInvitationAuthorizationDigest,
  adminInvitationContextDigest,
  encodeAdminInvitation,
  openAdminInvitationAuthorization,
  parseAdminInvitationContext,
} from '../formats/invitation-context.ts';
import { checkLeafBinding, signedLeafBinding } from '../formats/leaf-binding.ts';
import { newId, requestBinding, SIGN_SECONDS } from './binding-request.ts';
import { engineError } from './engine-error.ts';
import type { Group, IssuedInvitation, SessionState } from './group.ts';
import { bindingOf, isSoundCredential, ownLeafOf } from './leaf.ts';
import { createLeafKeys, createLeafPackage, type LeafKeys, type LeafPackage } from './mls.ts';
import { adminSetCommitment, adminsOf } from './roles.ts';
import type {
  BindingTerms,
  Capability,
  GroupErrorCode,
  Guest,
  InspectedInvitation,
  IntroductionPreparation,
  KeyAgreementRequest,
  PackageRoute,
  Platform,
  SignRequest,
} from './types.ts';

/**
 * How a guest gets into a group. An admin's device signs an invitation for one device of one person. That device answers with a package
 * that only the inviter can open, and with it the admin adds it to the group.
 */

/** Home servers keep no package for longer. */
const PACKAGE_SECONDS = 604_800;
const MOST_INVITATIONS = 128;
/**
 * A longer authorization is refused as malformed while it is read.
 */
const MOST_AUTHORIZATION_BYTES = 12_288;
const MOST_PACKAGE_BYTES = 16_384;
const SIGNATURE_BYTES = 64;
const KEY_BYTES = 32;
/**
 * Goes into the key of every answer, so both sides need the same label. After a change, answers
 * sealed before could no longer be opened.
 */
const RESPONSE_LABEL = 'quendle/v1/invitation-response';

type InvitationRequest = SignRequest & { readonly context: AdminInvitationContext };

/**
 * Prepares an invitation without touching the group: the caller gets the digest signed and then
 * passes request and signature to `withInvitation`.
 */
export function requestInvitation(
  { group, groupId, homeBox, installation }: SessionState & { readonly group: Group },
  now: number,
  rendezvousKey: string,
  guest: Guest,
): InvitationRequest {
  const { state } = group;
  const own = ownLeafOf(state);
  // The tree's array holds leaves at even places with the inner nodes between them: the leaf with
  // index 3 is at 6.
  const node = state.ratchetTree[2 * state.privatePath.leafIndex];
  const admins = adminsOf(state);
  if (!own || node?.nodeType !== 'leaf' || !admins.includes(own.leafId)) throw engineError('NotAllowed');
  const { credential } = node.leaf;
  // Only a basic credential has the identity bytes, here the whole signed binding, that go into
  // the body below.
  if (credential.credentialType !== 'basic') throw engineError('NotAllowed');
  const context = {
    invitationId: newId(),
    inviterPersona: own.credential.pubkey,
    inviterDevice: own.device,
    inviterRz: rendezvousKey,
    joinerPersona: guest.persona,
    joinerDevice: guest.device,
    joinerRz: guest.rendezvous,
    groupId,
    groupHome: homeBox,
    groupInstallation: installation,
    joinerHome: guest.leafHome,
    // an invitation never holds longer than the binding of who signs it
    expiresAt: Math.min(guest.expiresAt, own.expiresAt),
    adminSetCommitment: adminSetCommitment(admins),
  };
  const body = encodeAdminInvitation(context, credential.identity);
  const digest = toHex(adminInvitationAuthorizationDigest(body));
  // This `expiresAt` limits the time for signing. How long the invitation itself holds is in
  // `context`.
  return { operation: newId(), body, digest, expiresAt: now + SIGN_SECONDS, context };
}

/**
 * Joins body and signature into the form that is sent, and reads it back as a guest would. A wrong
 * or late signature thus throws before the group keeps anything.
 */
export function withInvitation(group: Group, now: number, { body }: SignRequest, signature: string): Group {
  const invitation = encodeCanonical(fields(body, fromHex(signature)));
  const { invitationId, expiresAt } = inspectAdminInvitation(now, invitation).context;
  const issued: IssuedInvitation = { invitationId, invitation, expiresAt, response: null };
  // Expired ones are dropped first, so they do not count towards the limit. With 128 still good, a
  // new one pushes out the oldest.
  return { ...group, invitations: [...withoutExpired(group, now).invitations, issued].slice(-MOST_INVITATIONS) };
}

/** The very same group when none has run out. */
export function withoutExpired(group: Group, now: number): Group {
  // An invitation with `expiresAt` 1000 is kept at 999 and gone at 1000.
  const invitations = group.invitations.filter(({ expiresAt }) => expiresAt > now);
  return invitations.length === group.invitations.length ? group : { ...group, invitations };
}

/** An invitation takes one answer. The very same group when it has this one already. */
export function withResponse(group: Group, now: number, invitationId: string, given: Uint8Array): Group {
  // An unknown id and an expired invitation end in the same error.
  const issued = withoutExpired(group, now).invitations.find((each) => each.invitationId === invitationId);
  if (!issued) throw engineError('InvitationMalformed');
  const response = toHex(sha256(given));
  // Only the hash of the answer is kept. The same answer has to be let through before any other is
  // refused, or a repeated delivery would fail.
  if (issued.response === response) return group;
  if (issued.response !== null) throw engineError('ResponseDiffers');
  // Comparing by identity works because the filter above hands on the same objects.
  const invitations = group.invitations.map((each) => (each === issued ? { ...issued, response } : each));
  return { ...group, invitations };
}

/**
 * Reads two layers: the outer map holds the authorization and the device's signature, and the
 * authorization holds the context. Both the authorization and the signature over it have to hold
 * before the context is returned.
 */
export function inspectAdminInvitation(now: number, invitation: Uint8Array): InspectedInvitation {
  return readOr('InvitationMalformed', () => {
    const reader = new CanonicalReader(invitation);
    reader.map(2);
    const authorization = reader.field(1).bytesUpTo(MOST_AUTHORIZATION_BYTES);
    const signature = toHex(reader.field(2).bytes(SIGNATURE_BYTES));
    reader.end();

    const inner = new CanonicalReader(authorization);
    inner.map(3);
    // The value is not used here; reading it brings the reader to the next field.
    inner.field(1).uint();
    // The copy keeps these bytes from changing with the caller's array. They serve later as input
    // to the key and the seal.
    const contextBytes = inner.field(2).bytesUpTo(authorization.length).slice();
    const context = parseAdminInvitationContext(contextBytes);
    const { inviterPersona: inviter, inviterDevice, adminSetCommitment: commitment } = context;
    // The inviter is taken from the invitation itself, so this does not tell whether it is the
    // person expected. `prepareGuest` compares that.
    openAdminInvitationAuthorization(authorization, { inviter, now, revoked: [] });
    // The device named in the context must have signed the authorization. A context without a
    // commitment is refused too, so callers can count on having one.
    if (!commitment || !verifyDigest(signature, adminInvitationAuthorizationDigest(authorization), inviterDevice)) {
      throw new FormatError('Malformed');
    }
    return { contextBytes, context: { ...context, adminSetCommitment: commitment } };
  });
}

/**
 * The keys are handed out beside `complete` so that the caller can wipe them if the preparation is
 * dropped.
 */
type GuestPreparation = {
  readonly signRequest: SignRequest;
  readonly ecdhRequest: KeyAgreementRequest;
  readonly keys: LeafKeys;
  complete(signature: string, secret: Uint8Array): Promise<{ readonly state: SessionState; readonly own: LeafPackage }>;
};

/** The guest's side: `complete` gives a session that waits for its Welcome. */
export async function prepareGuest(
  platform: Platform,
  now: number,
  terms: BindingTerms,
  invitation: Uint8Array,
  inviter: string,
): Promise<GuestPreparation> {
  const { context, contextBytes } = inspectAdminInvitation(now, invitation);
  // Inviter, person, device, rendezvous key and home must all match. One that differs ends it
  // here, before any keys are made.
  const isForThisDevice =
    context.inviterPersona === inviter &&
    context.joinerPersona === terms.credential.pubkey &&
    context.joinerDevice === platform.device &&
    context.joinerRz === platform.rendezvousKey &&
    context.joinerHome === terms.homeBox;
  if (!isForThisDevice) throw engineError('InvitationMalformed');

  const keys = await createLeafKeys();
  const leafId = newId();
  const signRequest = requestBinding(now, terms, leafId, toHex(keys.publicKey));
  // The key agreement shares the operation id and the deadline of the signing request.
  const { operation, expiresAt } = signRequest;
  // The route ends with whichever comes first: for an invitation that holds ten more days, it ends
  // after 604,800 seconds, which is seven days.
  const route: PackageRoute = {
    packageId: newId(),
    welcomeMailbox: newId(),
    homeBox: terms.homeBox,
    leafId,
    expiresAt: Math.min(context.expiresAt, now + PACKAGE_SECONDS),
  };
  return {
    signRequest,
    ecdhRequest: { operation, peer: context.inviterRz, expiresAt },
    keys,
    async complete(signature, secret) {
      const binding = signedLeafBinding(signRequest.body, signature);
      const own = await createLeafPackage(binding, keys);
      // `readAnswer` reads these four fields by their numbers, so their order must stay as it is
      // there.
      const answer = encodeCanonical(
        fields(
          encodeKeyPackage(own.publicPackage),
          fromHex(route.packageId),
          fromHex(route.welcomeMailbox),
          route.expiresAt,
        ),
      );
      const response = withResponseKey(secret, contextBytes, (key) => sealBytes(answer, key, contextBytes));
      const { welcomeMailbox } = route;
      // The group's id, home and installation come from the invitation. The id is later compared
      // with that of the Welcome, and `inviterDevice` with its sender. Until then `joining` is set
      // and `group` is null.
      const state: SessionState = {
        id: newId(),
        groupId: context.groupId,
        ownLeafId: leafId,
        homeBox: context.groupHome,
        installation: context.groupInstallation,
        isElsewhere: false,
        joining: {
          keyPackage: own.publicPackage,
          keys: own.privatePackage,
          welcomeMailbox,
          inviterDevice: context.inviterDevice,
          response,
        },
        group: null,
      };
      return { state, own };
    },
  };
}

/** The inviter's side. */
export function prepareAdminInvitationIntroduction(
  platform: Platform,
  now: number,
  invitation: Uint8Array,
): IntroductionPreparation {
  const { context, contextBytes } = inspectAdminInvitation(now, invitation);
  // The mirror of the guest's check: only the device that the invitation names as inviter, with
  // the same rendezvous key, goes on.
  if (context.inviterDevice !== platform.device || context.inviterRz !== platform.rendezvousKey) {
    throw engineError('InvitationMalformed');
  }
  return {
    ecdhRequest: { operation: newId(), peer: context.joinerRz, expiresAt: now + SIGN_SECONDS },
    async openCapability(secret, response) {
      // `readOr` catches only what is thrown at once. The check of the credential is asynchronous,
      // so it stands outside and throws the same code itself.
      const { capability, signatureKey, credential } = readOr('ResponseMalformed', () => {
        const answer = withResponseKey(secret, contextBytes, (key) => openBytes(response, key, contextBytes));
        return readAnswer(answer, context, now);
      });
      if (!(await isSoundCredential(credential, signatureKey))) throw engineError('ResponseMalformed');
      return capability;
    },
  };
}

/**
 * Takes the opened answer apart and holds it against the invitation. Whether the credential is
 * properly signed is left to `openCapability`, which is why credential and key are returned as
 * well.
 */
function readAnswer(answer: Uint8Array, context: AdminInvitationContext, now: number) {
  const reader = new CanonicalReader(answer);
  reader.map(4);
  const keyPackage = reader.field(1).bytesUpTo(MOST_PACKAGE_BYTES).slice();
  const [packageId, welcomeMailbox] = [2, 3].map((field) => toHex(reader.field(field).bytes(KEY_BYTES)));
  const expiresAt = reader.field(4).time();
  reader.end();
  // The fallback to an empty list lets a package that cannot be decoded fail in the check below.
  // Comparing the lengths refuses bytes left over after the package.
  const [read, length] = decodeKeyPackage(keyPackage, 0) ?? [];
  if (!read || length !== keyPackage.length || !packageId || !welcomeMailbox) throw new FormatError('Malformed');

  const { credential, signaturePublicKey: signatureKey } = read.leafNode;
  const binding = bindingOf(credential);
  const { joinerPersona: identity, joinerDevice: device, joinerHome: homeBox } = context;
  // Checked at the present time and for the invited person. `isSoundCredential` does not look at
  // the clock, so a binding that has run out must be caught here.
  const checked = checkLeafBinding(binding, { now, identity, revoked: [] });
  // The package has to come from the invited device and its home, and its route must still have
  // time left.
  if (binding.device !== device || binding.homeBox !== homeBox || expiresAt <= now) throw new FormatError('Malformed');
  const capability: Capability = {
    keyPackage,
    info: {
      identity,
      device,
      credentialId: checked.id,
      bindingExpiresAt: binding.expiresAt,
      credentialExpiresAt: checked.expiresAt,
      route: { packageId, welcomeMailbox, homeBox, leafId: binding.leafId, expiresAt },
    },
  };
  return { capability, credential, signatureKey };
}

/** The answer belongs to this one invitation. */
function withResponseKey<T>(secret: Uint8Array, contextBytes: Uint8Array, use: (key: Uint8Array) => T): T {
  // Two invitations between the same devices have different ids, so their digests and keys differ
  // even if the secret is the same.
  const key = hkdfSha256(secret, RESPONSE_LABEL, adminInvitationContextDigest(contextBytes));
  // The key is wiped even when `use` throws. `use` has to finish its work before it returns: a
  // promise would find the key already wiped.
  try {
    return use(key);
  } finally {
    wipe(key);
  }
}

/** What comes from outside is refused whatever is wrong with it. */
function readOr<T>(code: GroupErrorCode, read: () => T): T {
  try {
    return read();
  } catch {
    // The first error is dropped, so a caller learns the code but not which check failed.
    throw engineError(code);
  }
}
