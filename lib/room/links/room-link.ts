import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { fromBase64url, fromHex, fromUtf8, toBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import { parseRoomPolicy, type RoomPolicy } from '../access/room-policy.ts';
import { hexEquals } from '../hex.ts';
import { type RoomInvitation, roomInvitation } from '../invitations/invitation.ts';
import { sanitiseDisplayName } from '../names.ts';
import { assertNetworkHintBounds, safeIceUrls, safeRelayUrls } from './network-hints.ts';

/**
 * Everything that is needed to enter a room stands after the "#" of its link, which no browser sends to a server. It is one
 * JSON object in base64url.
 */
export type RoomLink = {
  /** The relays of the room, as the link wrote them. */
  readonly relays: readonly string[];
  readonly iceUrls: readonly string[];
  readonly policy: RoomPolicy | null;
  readonly name: string | null;
  /** Admits another device of the same person. */
  readonly pairingCode: Uint8Array | null;
  /**
   * The person whose device the code is for. Other members see that the code is used, and could otherwise answer in this
   * person's place.
   */
  readonly pairingPerson: string | null;
} & (
  | { readonly invitation: RoomInvitation; readonly secret: null }
  /** An old link, which has the room's secret itself. */
  | { readonly invitation: null; readonly secret: Uint8Array }
);

/** The fields from which a link is written: those of `RoomLink`, without the absent ones. */
export type RoomLinkParts = Pick<RoomLink, 'relays' | 'iceUrls'> & { readonly [Part in OptionalPart]?: RoomLink[Part] };
type OptionalPart = 'policy' | 'name' | 'pairingCode' | 'pairingPerson' | 'invitation' | 'secret';

const MAX_ROOM_LINK_FRAGMENT_LENGTH = 16_384;

/** The versions of links with an invitation. A link without a version has the room's secret. */
const VERSION = { personal: 2, group: 3, otherAuthority: 5, ownerApproved: 8 } as const;

const SECRET_BYTES = 32;

const UNSUPPORTED = 'join URL uses an unsupported version';

/** The link is whole, but only a later version of the program can read it. */
export class NewerLinkError extends Error {
  override readonly name = 'NewerLinkError';
}

/** Throws a sentence for the person when the text is not a link to a room. */
export function parseRoomLink(link: string): RoomLink {
  const fields = readFragment(link);
  const { v, r, i, n } = fields;
  if (v !== undefined && !Object.values<unknown>(VERSION).includes(v)) {
    throw isLater(v) ? new NewerLinkError(UNSUPPORTED) : new Error(UNSUPPORTED);
  }
  if (v === VERSION.ownerApproved && !isOwnerApproved(fields)) throw new Error(MALFORMED_OWNER_APPROVED);
  assertNetworkHintBounds(r, i);
  const common = {
    relays: safeRelayUrls(r),
    iceUrls: safeIceUrls(i),
    policy: parseRoomPolicy(fields.a),
    name: sanitiseDisplayName(n),
    ...readPairing(fields),
  };
  return v === undefined
    ? { ...common, invitation: null, secret: readSecret(fields.s) }
    : { ...common, invitation: readInvitation(fields), secret: null };
}

const isLater = (version: unknown) => typeof version === 'number' && version > Math.max(...Object.values(VERSION));

export const encodeRoomLink = (base: string, parts: RoomLinkParts): string => `${base}#${encodeRoomFragment(parts)}`;

export function encodeRoomFragment({ invitation, secret, ...parts }: RoomLinkParts): string {
  assertNetworkHintBounds(parts.relays, parts.iceUrls);
  if (!invitation && !secret) throw new Error('a room link needs an invitation or a secret');
  if (invitation?.ownerApprovedRoom !== undefined && (secret || parts.pairingCode)) {
    throw new Error(MALFORMED_OWNER_APPROVED);
  }
  // the order of the fields is part of the format, and JSON leaves out undefined ones
  const fields = {
    ...(invitation ? invitationFields(invitation) : { s: secret && toBase64url(secret) }),
    r: safeRelayUrls(parts.relays),
    i: safeIceUrls(parts.iceUrls),
    a: parts.policy ?? undefined,
    ...(parts.pairingCode && { c: toHex(parts.pairingCode), u: parts.pairingPerson ?? undefined }),
    n: sanitiseDisplayName(parts.name) ?? undefined,
  };
  const fragment = toBase64url(utf8(JSON.stringify(fields)));
  if (fragment.length > MAX_ROOM_LINK_FRAGMENT_LENGTH) throw new Error('room link fragment is too large');
  return fragment;
}

/** The plain form: the room's secret, and where to look for the room. */
type JoinUrl = Pick<RoomLink, 'relays' | 'policy'> & { readonly secret: Uint8Array };

export function encodeJoinUrl(base: string, { secret, relays, policy }: JoinUrl): string {
  if (secret.length !== SECRET_BYTES) throw new Error('room secret must be 32 bytes');
  const fields = { s: toBase64url(secret), r: relays, a: policy ?? undefined };
  return `${base}#${toBase64url(utf8(JSON.stringify(fields)))}`;
}

export function decodeJoinUrl(link: string): JoinUrl {
  const { s, r, a } = readFragment(link);
  const secret = readSecret(typeof s === 'string' ? s : '');
  assertNetworkHintBounds(r, []);
  return { secret, relays: safeRelayUrls(r), policy: parseRoomPolicy(a) };
}

const MALFORMED_INVITATION = 'join URL carries a malformed invitation';
const MALFORMED_OWNER_APPROVED = 'join URL carries a malformed owner-approved invitation';

type Fields = Readonly<Record<string, unknown>>;

function readFragment(link: string): Fields {
  const fragment = URL.canParse(link) ? new URL(link).hash.slice(1) : '';
  if (!fragment) throw new Error('join URL has no fragment');
  if (fragment.length > MAX_ROOM_LINK_FRAGMENT_LENGTH) throw new Error('join URL fragment is too large');
  const invalid = 'join URL fragment is not valid';
  const fields = decoded((text): unknown => JSON.parse(fromUtf8(fromBase64url(text))), fragment, invalid);
  if (!isRecord(fields)) throw new Error(invalid);
  return fields;
}

const isOwnerApproved = ({ m, s, o, c }: Fields): boolean =>
  isHexKeyInAnyCase(m) && s === undefined && o === undefined && c === undefined;

function readInvitation({ v, j, h, o, m }: Fields): RoomInvitation {
  if (typeof j !== 'string' || typeof h !== 'string') throw new Error(MALFORMED_INVITATION);
  const invitation = roomInvitation(decoded(fromBase64url, j, MALFORMED_INVITATION), h, v === VERSION.group);
  if (v === VERSION.otherAuthority) {
    if (!isHexKeyInAnyCase(o) || hexEquals(o, h)) throw new Error(MALFORMED_INVITATION);
    return { ...invitation, authority: o.toLowerCase() };
  }
  return v === VERSION.ownerApproved && isHexKeyInAnyCase(m)
    ? { ...invitation, ownerApprovedRoom: m.toLowerCase() }
    : invitation;
}

function readPairing({ c, u }: Fields): Pick<RoomLink, 'pairingCode' | 'pairingPerson'> {
  if (typeof c !== 'string') return { pairingCode: null, pairingPerson: null };
  const malformed = 'join URL carries a malformed pairing code';
  // links of older versions name no person, and a damaged name must not be taken for one of them
  if (u !== undefined && !isHexKeyInAnyCase(u)) throw new Error(malformed);
  return { pairingCode: decoded(fromHex, c, malformed), pairingPerson: u?.toLowerCase() ?? null };
}

function readSecret(s: unknown): Uint8Array {
  if (typeof s !== 'string') throw new Error('join URL carries neither an invitation nor a secret');
  const malformed = 'join URL carries a malformed secret';
  const secret = decoded(fromBase64url, s, malformed);
  if (secret.length !== SECRET_BYTES) throw new Error(malformed);
  return secret;
}

function invitationFields({ bearer, inviter, persistent, authority, ownerApprovedRoom }: RoomInvitation) {
  const other = authority !== undefined && !hexEquals(authority, inviter) ? authority : undefined;
  if (other !== undefined) {
    if (!isHexKeyInAnyCase(other)) throw new Error('room authority must be 32-byte hex');
    if (persistent) throw new Error('a group link cannot name another authority');
  }
  if (
    ownerApprovedRoom !== undefined &&
    (!isHexKeyInAnyCase(ownerApprovedRoom) || authority !== undefined || persistent)
  ) {
    throw new Error(MALFORMED_OWNER_APPROVED);
  }
  const version =
    (ownerApprovedRoom !== undefined && VERSION.ownerApproved) ||
    (other !== undefined && VERSION.otherAuthority) ||
    (persistent && VERSION.group) ||
    VERSION.personal;
  return {
    v: version,
    j: toBase64url(bearer),
    h: inviter,
    o: other?.toLowerCase(),
    m: ownerApprovedRoom?.toLowerCase(),
  };
}

function decoded<T>(decode: (text: string) => T, text: string, message: string): T {
  try {
    return decode(text);
  } catch {
    throw new Error(message);
  }
}
