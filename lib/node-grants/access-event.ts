/*
 * Turns any value into a typed grant or reset, or into a reason for refusal with an HTTP status.
 * `parseNodeAccessEvent` bounds the size, lets `readAccess` read the tags strictly, and then
 * checks lifetime, signature, signer, server and time; the first failure gives the reason. A
 * revocation is a grant with the status `revoked` and is returned as a success, so callers must
 * look at `status` themselves.
 */
import { isHexKey, isRecord } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';

/**
 * Access to a group's computers. The room's authority signs grants for single devices, revokes them, or resets a whole server.
 * The computer checks them by the same rules as every device.
 */
export const NODE_ACCESS_KIND = 27541;

/**
 * A scope outside this list makes the whole event malformed; it is not skipped.
 */
export const NODE_SCOPES = ['upload', 'get', 'delete', 'purge', 'turn', 'relay-read', 'relay-write'] as const;
export type NodeScope = (typeof NODE_SCOPES)[number];

type Common = {
  readonly event: NostrEvent;
  readonly signer: string;
  readonly createdAt: Seconds;
  readonly expiration: number;
  readonly roomId: string;
  /** The host name. */
  readonly server: string;
};

export type NodeGrant = Common & {
  readonly type: 'grant';
  /**
   * 32 hex digits. A revocation carries the id of the grant it ends, and the ledger matches them
   * by it.
   */
  readonly grantId: string;
  readonly device: string;
  readonly scopes: readonly NodeScope[];
  /** How much the device may store. Present exactly for uploads. */
  readonly bytes?: bigint;
  readonly status: 'active' | 'revoked';
};

/** Ends all grants for the server that were made until then. */
export type NodeReset = Common & { readonly type: 'reset' };

export type NodeAccess = NodeGrant | NodeReset;

export type AccessCheck = {
  /** The keys that may sign. */
  readonly keepers?: readonly string[];
  readonly servers?: readonly string[];
  /**
   * Without it, `future` and `expired` are not checked, so a stored event can be read again after
   * it has run out.
   */
  readonly now?: Seconds;
};

/**
 * The keys are also the type of the reasons, so a new reason needs its status here.
 */
const REFUSALS = {
  malformed: 400,
  lifetime: 400,
  signature: 401,
  keeper: 403,
  server: 403,
  future: 403,
  expired: 403,
  'too-large': 413,
} as const;
export type AccessRefusal = keyof typeof REFUSALS;

export type AccessResult =
  | { readonly ok: true; readonly parsed: NodeAccess }
  /** `status` is the answer of a server in this case. */
  | { readonly ok: false; readonly status: number; readonly reason: AccessRefusal };

const MAX_EVENT_BYTES = 16_384;
const MAX_TAGS = 16;
export const LONGEST_LIFETIME_SECONDS = 90 * 24 * 60 * 60;
/**
 * Applies to the creation time only: 30 seconds ahead passes, 31 is `future`. Expiry has no
 * tolerance.
 */
const CLOCK_TOLERANCE_SECONDS = 30;
/**
 * The largest signed 64-bit number. It has 19 digits, the most that `readDecimal` accepts.
 */
const MOST_BYTES = 2n ** 63n - 1n;

/**
 * `scope` is missing here because it may occur several times and is collected apart from the other
 * tags.
 */
const GRANT_TAGS = ['t', 'grant', 'd', 'device', 'server', 'bytes', 'status', 'expiration'];
const RESET_TAGS = ['t', 'd', 'server', 'expiration'];

/**
 * Lower-case labels of 1 to 63 characters without a hyphen at either end, 253 in all.
 * `node.example` passes; `Node.example`, `-node.example`, `node.example.` and a name with a port
 * do not.
 */
const HOST_NAME = /^(?=.{1,253}$)(?:(?!-)[a-z0-9-]{1,63}(?<!-)(?:\.(?!$)|$))+$/;
export const isHostName = (value: string): boolean => HOST_NAME.test(value);

export function parseNodeAccessEvent(value: unknown, { keepers, servers, now }: AccessCheck = {}): AccessResult {
  const size = sizeOf(value);
  if (size === null) return refuse('malformed');
  if (size > MAX_EVENT_BYTES) return refuse('too-large');
  // A Nostr event has exactly seven fields. Counting them refuses an event with an extra one,
  // whatever `readEvent` would do with it.
  const event = Object.keys(value as object).length === 7 ? readEvent(value) : null;
  const parsed = event && readAccess(event);
  if (!parsed) return refuse('malformed');

  const { createdAt, expiration } = parsed;
  if (expiration <= createdAt || expiration > createdAt + LONGEST_LIFETIME_SECONDS) return refuse('lifetime');
  // Comes before the signer is compared, so `keeper` means that the key did sign but has no right
  // to.
  if (!verifyEventUncached(event)) return refuse('signature');
  if (keepers && !keepers.includes(parsed.signer)) return refuse('keeper');
  if (servers && !servers.includes(parsed.server)) return refuse('server');
  if (now !== undefined && createdAt > now + CLOCK_TOLERANCE_SECONDS) return refuse('future');
  if (now !== undefined && expiration <= now) return refuse('expired');
  return { ok: true, parsed };
}

const refuse = (reason: AccessRefusal): AccessResult => ({ ok: false, status: REFUSALS[reason], reason });

function sizeOf(value: unknown): number | null {
  try {
    return isRecord(value) ? utf8(JSON.stringify(value)).length : null;
  } catch {
    // `JSON.stringify` throws on cycles and on bigints; such a value counts as malformed.
    return null;
  }
}

function readAccess(event: NostrEvent): NodeAccess | null {
  const { kind, content, created_at: createdAt, pubkey: signer, tags } = event;
  if (kind !== NODE_ACCESS_KIND || content !== '' || createdAt < 0) return null;
  if (tags.length > MAX_TAGS || tags.some((tag) => tag.length !== 2)) return null;
  const pairs = tags as readonly (readonly [string, string])[];
  // A map keeps one value per name, which the count below uses to find repeated tags.
  const values = new Map(pairs.filter(([name]) => name !== 'scope'));
  const scopes = pairs.flatMap(([name, value]) => (name === 'scope' ? [value] : []));
  // A grant with two scopes has 8 + 2 = 10 tags. With a second `d` there are 11, but the map still
  // holds 8, and 10 < 11 refuses it. Repeated scopes pass here and are caught by `areScopes`.
  if (values.size + scopes.length < tags.length) return null;

  // A missing tag becomes an empty text, which fails the checks that follow.
  const [type, roomId, server] = ['t', 'd', 'server'].map((name) => values.get(name) ?? '');
  const expiration = readDecimal(values.get('expiration'));
  if (!isHexKey(roomId) || !server || !isHostName(server)) return null;
  if (expiration === null || expiration > Number.MAX_SAFE_INTEGER) return null;
  const common = { event, signer, createdAt, expiration: Number(expiration), roomId, server };
  // Finds names that do not belong, not names that are missing; those fail when their values are
  // checked.
  const holdsOnly = (names: readonly string[]) => [...values.keys()].every((name) => names.includes(name));

  if (type === 'reset') return holdsOnly(RESET_TAGS) && scopes.length === 0 ? { type, ...common } : null;
  if (type !== 'grant' || !holdsOnly(GRANT_TAGS)) return null;
  const [grantId = '', device, status] = ['grant', 'device', 'status'].map((name) => values.get(name));
  // Undefined means that there is no tag, null that its value is invalid. The two must stay apart,
  // because only the first is allowed, and only without `upload`.
  const bytes = values.has('bytes') ? readGrantBytes(values.get('bytes')) : undefined;
  if (!/^[0-9a-f]{32}$/.test(grantId) || !isHexKey(device) || device === signer) return null;
  if (status !== 'active' && status !== 'revoked') return null;
  if (!areScopes(scopes) || bytes === null || scopes.includes('upload') !== (bytes !== undefined)) return null;
  return { type, ...common, grantId, device, scopes, status, ...(bytes !== undefined && { bytes }) };
}

const areScopes = (scopes: readonly string[]): scopes is readonly NodeScope[] =>
  scopes.length > 0 &&
  new Set(scopes).size === scopes.length &&
  scopes.every((scope) => (NODE_SCOPES as readonly string[]).includes(scope));

/** Null for a text that is not a valid number of bytes in its only spelling. */
export function readGrantBytes(text: string | undefined): bigint | null {
  const bytes = readDecimal(text);
  return bytes !== null && bytes >= 1n && bytes <= MOST_BYTES ? bytes : null;
}

/**
 * One spelling per number: `0` and `10` pass, while `01`, `+1` and an empty or missing text give
 * null.
 */
const readDecimal = (text = ''): bigint | null => (/^(?:0|[1-9]\d{0,18})$/.test(text) ? BigInt(text) : null);
