/*
 * Reads, checks, writes and hashes invitations in two profiles, `PLAIN` with 16 fields and
 * `ADMINS` with 17. An authorization is a map of three fields: a version, the context as a byte
 * string, and a signed leaf binding. Opening one parses the context, splits and checks the
 * binding, and then compares the two. Both profiles share the same private functions, and the
 * exported ones merely choose the profile.
 */
import { concatBytes, fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { CanonicalReader, FormatError } from './canonical-reader.ts';
import { encodeCanonical, fields } from './canonical-writer.ts';
import {
  checkLeafBinding,
  type LeafBinding,
  leafBindingDigest,
  parseLeafBinding,
  splitLeafBinding,
} from './leaf-binding.ts';
import type { CredentialSummary } from './person-credential.ts';

/** The content of an invitation: the inviter, the guest, and the group. */
export type InvitationContext = Readonly<Record<(typeof KEYS)[number], string>> & {
  readonly returnRoute: ReturnRoute;
  /** Whole seconds. */
  readonly expiresAt: number;
  /** The mark of the admins, in groups that name them. */
  readonly adminSetCommitment?: string;
};

/** How the answer comes back. */
type ReturnRoute = { readonly type: 'PrivateOob' } | { readonly type: 'TovrelMailbox'; readonly node: string };

/**
 * Leaves out the route because `encodeAdminInvitation` always writes the private one, and makes
 * the commitment required because field 17 must be there.
 */
export type AdminInvitationContext = Omit<InvitationContext, 'returnRoute'> & { readonly adminSetCommitment: string };

type InvitationAuthorization = {
  readonly context: InvitationContext;
  /** The bytes of the context, as they were signed. */
  readonly contextBytes: Uint8Array;
  /**
   * Parsed from the unsigned bytes, after its signature was split off.
   */
  readonly binding: LeafBinding;
  readonly credential: CredentialSummary;
};

type ExpectedInviter = {
  readonly inviter: string;
  /** Whole seconds. */
  readonly now: number;
  /** Ids of credentials. */
  readonly revoked: readonly string[];
};

/** The fields from the fourth on, in this order. */
const FIRST_KEY = 4;
/**
 * The position in this list is the field number on the wire, less four: `invitationId` is field 4
 * and `joinerHome`, at index 10, is field 14. Reader and encoder both walk the list, so moving or
 * adding a name changes the format and collides with the route at field 15.
 */
const KEYS = [
  'invitationId',
  'inviterPersona',
  'inviterDevice',
  'inviterRz',
  'joinerPersona',
  'joinerDevice',
  'joinerRz',
  'groupId',
  'groupHome',
  'groupInstallation',
  'joinerHome',
] as const;

/**
 * `name` is written into the context as field 2, while `label` goes into the digests. The two are
 * spelled differently, so one can't stand in for the other.
 */
type Profile = { readonly version: number; readonly name: string; readonly label: string; readonly fields: number };

const PLAIN: Profile = { version: 1, name: 'Quimsel/invitation/1', label: 'Quimsel invitation/1', fields: 16 };
const ADMINS: Profile = {
  version: 2,
  name: 'Quimsel/invitation-admins/2',
  label: 'Quimsel invitation-admins/2',
  fields: 17,
};

const MOST_CONTEXT_BYTES = 1024;
const MOST_AUTHORIZATION_BYTES = 12_288;
/**
 * Fits the largest binding that `parseLeafBinding` takes, 8125 bytes, plus the 67 of its signature
 * field: 3 bytes of key and head, and 64 of signature.
 */
const MOST_BINDING_BYTES = 8192;
const MOST_NAME_BYTES = 64;
const KEY_BYTES = 32;
const ROUTE = { PRIVATE: 1, MAILBOX: 2 } as const;

export const parseInvitationContext = (bytes: Uint8Array) => parseContext(bytes, PLAIN);
export const parseAdminInvitationContext = (bytes: Uint8Array) => parseContext(bytes, ADMINS);

/** Whether the inviter has signed this invitation, with a device of theirs. Throws a `FormatError` if not. */
export const openInvitationAuthorization = (bytes: Uint8Array, expected: ExpectedInviter) =>
  openAuthorization(bytes, expected, PLAIN);
export const openAdminInvitationAuthorization = (bytes: Uint8Array, expected: ExpectedInviter) =>
  openAuthorization(bytes, expected, ADMINS);

/**
 * These two hash the bytes as given, without parsing them, unlike the context digests below.
 */
export const invitationAuthorizationDigest = (bytes: Uint8Array) => digest(PLAIN, 'authorization', bytes);
export const adminInvitationAuthorizationDigest = (bytes: Uint8Array) => digest(ADMINS, 'authorization', bytes);
export const invitationContextDigest = (bytes: Uint8Array) => contextDigest(bytes, PLAIN);
export const adminInvitationContextDigest = (bytes: Uint8Array) => contextDigest(bytes, ADMINS);

/** What an admin signs for one guest, whose answer comes back on the same private way. */
export function encodeAdminInvitation(context: AdminInvitationContext, signedBinding: Uint8Array): Uint8Array {
  const keys = KEYS.map((name) => fromHex(context[name]));
  // A map with the type alone, which `readRoute` takes as private because it has one field and no
  // node.
  const route = fields(ROUTE.PRIVATE);
  const commitment = fromHex(context.adminSetCommitment);
  // The order of the arguments gives the field numbers: three fixed fields, eleven keys, route,
  // expiry and commitment make the 17 that `ADMINS` demands.
  const bytes = encodeCanonical(fields(ADMINS.version, ADMINS.name, 1, ...keys, route, context.expiresAt, commitment));
  // The context goes in as a byte string and not as a nested map, so a reader can get back the
  // exact bytes to hash.
  return encodeCanonical(fields(1, bytes, signedBinding));
}

function parseContext(bytes: Uint8Array, profile: Profile): InvitationContext {
  if (bytes.length > MOST_CONTEXT_BYTES) throw new FormatError('TooLarge');
  const reader = new CanonicalReader(bytes);
  // Comes first, so a context of the other profile already fails on its number of fields.
  reader.map(profile.fields);
  const isProfile =
    reader.field(1).uint() === profile.version &&
    reader.field(2).text(MOST_NAME_BYTES) === profile.name &&
    reader.field(3).uint() === 1;
  if (!isProfile) throw new FormatError('Malformed');

  const key = (field: number) => toHex(reader.field(field).bytes(KEY_BYTES));
  const keys = KEYS.map((name, index) => [name, key(FIRST_KEY + index)]);
  const returnRoute = readRoute(reader.field(15));
  const expiresAt = reader.field(16).time();
  // Zero is refused here because parsing has no clock; whether the expiry has passed is for
  // `openAuthorization` to decide.
  if (expiresAt === 0) throw new FormatError('Malformed');
  // Field 17 is read while this object is built, so `reader.end()` has to come after it. The
  // comparison with `ADMINS` is by identity, which works because callers pass the constant itself.
  // A plain context gets no `adminSetCommitment` property at all.
  const context = {
    ...(Object.fromEntries(keys) as Record<(typeof KEYS)[number], string>),
    returnRoute,
    expiresAt,
    ...(profile === ADMINS && { adminSetCommitment: key(17) }),
  };
  reader.end();
  return context;
}

/**
 * Size and type must agree: one field with type 1, or two fields with type 2 and a 32-byte node. A
 * private route with a node, or a mailbox without one, is malformed.
 */
function readRoute(reader: CanonicalReader): ReturnRoute {
  const size = reader.map(1, 2);
  const type = reader.field(1).uint();
  if (size === 1 && type === ROUTE.PRIVATE) return { type: 'PrivateOob' };
  if (size === 2 && type === ROUTE.MAILBOX) {
    return { type: 'TovrelMailbox', node: toHex(reader.field(2).bytes(KEY_BYTES)) };
  }
  throw new FormatError('Malformed');
}

/**
 * Throws unless all parts agree. The signature checked here is the device's over the binding; the
 * context is tied to that binding by persona, device, home and expiry.
 */
function openAuthorization(
  bytes: Uint8Array,
  { inviter, now, revoked }: ExpectedInviter,
  profile: Profile,
): InvitationAuthorization {
  if (bytes.length > MOST_AUTHORIZATION_BYTES) throw new FormatError('Malformed');
  const reader = new CanonicalReader(bytes);
  reader.map(3);
  if (reader.field(1).uint() !== 1) throw new FormatError('Malformed');
  const contextBytes = reader.field(2).bytesUpTo(MOST_CONTEXT_BYTES);
  const context = parseContext(contextBytes, profile);
  const { unsigned, signature } = splitLeafBinding(reader.field(3).bytesUpTo(MOST_BINDING_BYTES));
  reader.end();

  const binding = parseLeafBinding(unsigned);
  // Throws its own codes, such as `BindingExpired`, before the comparison below, whose failures
  // all become `Malformed`. `identity` makes the credential belong to the expected inviter.
  const credential = checkLeafBinding(binding, { now, identity: inviter, revoked });
  // The digest covers the unsigned bytes, just as the device signed them. An invitation may end in
  // the same second as its binding but not later, and an expiry equal to `now` is over.
  const holds =
    verifyDigest(signature, leafBindingDigest(unsigned), binding.device) &&
    context.inviterPersona === inviter &&
    context.inviterDevice === binding.device &&
    context.groupHome === binding.homeBox &&
    context.expiresAt > now &&
    context.expiresAt <= binding.expiresAt;
  if (!holds) throw new FormatError('Malformed');
  return { context, contextBytes, binding, credential };
}

/**
 * Parses just for the errors, so that bytes which are no context of this profile never get a
 * digest.
 */
function contextDigest(bytes: Uint8Array, profile: Profile): Uint8Array {
  parseContext(bytes, profile);
  return digest(profile, 'context', bytes);
}

/**
 * The label keeps profiles and purposes apart: the same bytes hash differently as a context and as
 * an authorization. The zero byte marks where the label ends.
 */
const digest = ({ label }: Profile, what: 'authorization' | 'context', bytes: Uint8Array): Uint8Array =>
  sha256(concatBytes(utf8(`${label} ${what}\0`), bytes));
