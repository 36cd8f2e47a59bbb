import { hasOnly, isRecord } from '../../check.ts';
import { fromBase64url, fromUtf8, toBase64url, utf8 } from '../../crypto/bytes.ts';
import { isSafeRelayUrl } from '../../nostr/relay-url.ts';
import { MAX_RELAY_HINTS } from '../links/network-hints.ts';
import { sanitiseDisplayName } from '../names.ts';
import { type EpochInvitation, epochInvitation } from './epoch-invitation.ts';

/**
 * The link with an epoch invitation. Only the application that wrote it reads it: for the reader of room links it has an
 * unknown version. So errors in it are never corrected without notice, as hints in links to rooms are.
 */
export type EpochInvitationLink = {
  readonly invitation: EpochInvitation;
  /** The relays that hold the welcome. May be empty. */
  readonly relays: readonly string[];
  readonly name?: string | undefined;
};

const VERSION = 4;
const LONGEST_FRAGMENT = 16_384;
const FIELDS = ['v', 'j', 'h', 'r', 'n'];
/** Text of the right alphabet and length, which may still have padding or spare bits. */
const BASE64URL = /^(?:[\w-]{4})*(?:[\w-]{2}(?:==)?|[\w-]{3}=?)?$/;

export function encodeEpochInvitationLink(base: string, { invitation, relays, name }: EpochInvitationLink): string {
  const { bearer, inviter } = invitation;
  // the order of the fields is part of the format, and JSON leaves out undefined ones
  const fields = {
    v: VERSION,
    j: toBase64url(bearer),
    h: inviter,
    r: checkRelays(relays),
    n: sanitiseDisplayName(name) ?? undefined,
  };
  const fragment = toBase64url(utf8(JSON.stringify(fields)));
  if (fragment.length > LONGEST_FRAGMENT) throw new Error('epoch invitation link is too large');
  return `${base}#${fragment}`;
}

/** Throws the sentence for the person when the text is not such a link. */
export function parseEpochInvitationLink(link: string): EpochInvitationLink {
  const { v, j, h, r, n } = readFragment(link);
  if (v !== VERSION || typeof j !== 'string' || typeof h !== 'string' || !Array.isArray(r)) throw invalidLink();
  const invitation = epochInvitation(readBearer(j), h);
  const relays = checkRelays(r);
  if (n === undefined) return { invitation, relays };
  if (typeof n !== 'string' || sanitiseDisplayName(n) !== n) throw new Error('invalid epoch invitation name');
  return { invitation, relays, name: n };
}

const invalidLink = () => new Error('invalid epoch invitation link');

function readFragment(link: string): Readonly<Record<string, unknown>> {
  const fragment = URL.canParse(link) ? new URL(link).hash.slice(1) : '';
  if (!fragment || fragment.length > LONGEST_FRAGMENT) throw invalidLink();
  let fields: unknown;
  try {
    fields = JSON.parse(fromUtf8(fromBase64url(fragment)));
  } catch {
    throw invalidLink();
  }
  if (!isRecord(fields) || !hasOnly(fields, FIELDS)) throw invalidLink();
  return fields;
}

function readBearer(text: string): Uint8Array {
  try {
    return fromBase64url(text);
  } catch {
    throw new Error(`${BASE64URL.test(text) ? 'noncanonical' : 'invalid'} epoch invitation bearer`);
  }
}

function checkRelays(relays: readonly unknown[]): readonly string[] {
  if (relays.length > MAX_RELAY_HINTS) throw new Error('join URL carries too many relay hints');
  if (!relays.every(isSafeRelayUrl)) throw new Error('invalid relay hint');
  if (new Set(relays).size < relays.length) throw new Error('duplicate relay hint');
  return [...relays];
}
