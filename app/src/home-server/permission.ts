import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { nodeOfEventUrl } from '../../../lib/device-link/card.ts';
import { type Grantee, type GrantPair, grantTemplate, readGrantPair } from '../../../lib/device-link/grant-event.ts';
import { type Box, isRouteId } from '../../../lib/device-link/ports.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import { signExactly } from '../../../lib/nostr/sign-exactly.ts';

/**
 * - `installing`: saved before anything else happens, so that no window speaks over public relays any more
 * - `active`: the person's own relay carries the room
 * - `renewing`, `withdrawing`: it does neither
 * - `retired`: the room is public again
 */
type PermissionPhase = (typeof PHASES)[number];

/** Permission for a room of an account to go over a relay of the person's own, and over no other. */
export type RoomPermission = {
  readonly account: string;
  readonly room: string;
  /** This browser's key in the room. */
  readonly device: string;
  readonly box: Box;
  /** What the room's events carry as their `d` tag: the room itself, and some of its channels. */
  readonly scopes: readonly string[];
  /** Other names under which a guest may look for the room, as `lookup:<id>`. */
  readonly aliases: readonly string[];
  readonly phase: PermissionPhase;
  /** The grants that the relay’s keeper has signed. Empty for a guest. */
  readonly grants: readonly GrantPair[];
  readonly expires: Seconds;
};

const PHASES = ['installing', 'active', 'renewing', 'withdrawing', 'retired'] as const;
export const TERM_SECONDS = 30 * 24 * 60 * 60;

const FIELDS = ['account', 'room', 'device', 'box', 'scopes', 'aliases', 'phase', 'grants', 'expires'];
const ALIAS = /^lookup:([0-9a-f]{64})$/;
const MOST_SCOPES = 8;
const MOST_ALIASES = 4;
const MOST_DEVICES = 16;
const MOST_GRANTS_A_SCOPE = 8;
const MOST_AHEAD_SECONDS = 60;

const MISMATCH = 'Room grant does not match its saved consent.';

/** One spelling for each relay: a home server's, found by the device link alone, or one that the person runs by itself. */
export function isEventUrl(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  if (nodeOfEventUrl(value)) return true;
  if (!URL.canParse(value)) return false;
  const { protocol, host, href } = new URL(value);
  return protocol === 'wss:' && href === value && value === `wss://${host}/events`;
}

/** The ids under which the room would be looked for on public relays. */
export const idsOf = ({ room, aliases }: Pick<RoomPermission, 'room' | 'aliases'>): readonly string[] => [
  room,
  ...aliases.flatMap((alias) => ALIAS.exec(alias)?.[1] ?? []),
];

export const keyOf = ({ account, room }: Pick<RoomPermission, 'account' | 'room'>): string => `${account}/${room}`;

/** Throws what is wrong. */
export function checkRoomPermission(value: unknown): RoomPermission {
  if (!isPermission(value)) throw new Error('Invalid Yarnel room permission.');
  const { account, box, scopes, phase, expires } = value;
  const isEnding = phase === 'withdrawing' || phase === 'retired';
  const seen = new Set<string>();
  const grants = value.grants.map((pair) => {
    const { active, revoked, terms } = readGrantPair(pair, account);
    const { server, scope, persona, device } = terms;
    const isSame = server === box.eventUrl && scopes.includes(scope) && terms.expires === expires;
    if (!isSame || !(isEnding || endsWith(revoked, expires))) throw new Error(MISMATCH);
    seen.add(`${scope}/${persona}/${device}`);
    return { active, revoked };
  });
  if (seen.size < grants.length) throw new Error('Duplicate room grant scope.');
  return { ...value, grants };
}

const endsWith = ({ tags }: GrantPair['revoked'], expires: Seconds) =>
  tags.some(([name, value]) => name === 'expiration' && value === String(expires));

function isPermission(value: unknown): value is RoomPermission {
  if (!isRecord(value) || !hasExactly(value, FIELDS)) return false;
  const { account, room, device, box, scopes, aliases, phase, grants, expires } = value;
  if (![account, room, device].every(isHexKey) || !isBox(box) || !isWholeNumber(expires) || expires <= 0) return false;
  if (!isListOf(scopes, isHexKey, MOST_SCOPES) || !scopes.includes(room as string)) return false;
  const isAlias = (each: unknown): each is string => typeof each === 'string' && ALIAS.test(each);
  if (!isListOf(aliases, isAlias, MOST_ALIASES) || !(PHASES as readonly unknown[]).includes(phase)) return false;
  return Array.isArray(grants) && grants.length <= mostGrants(scopes.length);
}

const mostGrants = (scopes: number) => Math.max(MOST_DEVICES, MOST_GRANTS_A_SCOPE * scopes);

/** How many devices can be let in where each needs a grant for so many scopes. */
export const mostDevices = (scopes: number): number => Math.floor(mostGrants(scopes) / scopes);

const isBox = (value: unknown): value is Box =>
  isRecord(value) &&
  hasExactly(value, ['routeId', 'eventUrl']) &&
  isRouteId(value.routeId) &&
  isEventUrl(value.eventUrl);

const isListOf = <T>(value: unknown, is: (each: unknown) => each is T, most: number): value is readonly T[] =>
  Array.isArray(value) && value.length <= most && value.every(is) && new Set(value).size === value.length;

type GrantOrder = {
  readonly signer: EventSigner;
  readonly box: Box;
  readonly scope: string;
  readonly devices: readonly Grantee[];
  readonly now: Seconds;
  /** The grants whose place these take. */
  readonly previous?: readonly GrantPair[];
  /** The earliest end. */
  readonly floor?: number;
};

/** Lets devices use the relay for what goes under one id. */
export async function buildRoomPermissionGrants(
  order: GrantOrder,
): Promise<{ readonly grants: readonly GrantPair[]; readonly expires: Seconds }> {
  const { signer, box, scope, devices, now, previous = [], floor = 0 } = order;
  if (!isEventUrl(box.eventUrl)) throw new Error('The room relay URL is not canonical.');
  const areKeys = isHexKey(scope) && devices.every(({ persona, device }) => isHexKey(persona) && isHexKey(device));
  if (!areKeys || devices.length < 1 || devices.length > MOST_DEVICES) {
    throw new Error('Choose current room devices before granting access.');
  }
  const before = previous.map((pair) => readGrantPair(pair, signer.pubkey));
  const expires = Math.max(now + TERM_SECONDS, floor, ...before.map(({ terms }) => terms.expires + 1));
  const grants: GrantPair[] = [];
  // one after the other: a signer may ask the person each time
  for (const { persona, device } of devices) {
    const known = before.find(({ terms }) => terms.persona === persona && terms.device === device);
    const at = Math.max(now, (known?.revoked.created_at ?? 0) + 1);
    if (at > now + MOST_AHEAD_SECONDS) throw new Error('Wait a minute before changing these grants again.');
    const grant = known?.terms.grant ?? toHex(randomBytes(16));
    const terms = { server: box.eventUrl, scope, persona, device, grant, expires };
    const sign = (status: 'active' | 'revoked', time: Seconds) =>
      signExactly(signer, grantTemplate(terms, status, time), 'The signer changed the requested room grant.');
    const revoked = await sign('revoked', at + 1);
    grants.push({ revoked, active: await sign('active', at) });
  }
  return { grants, expires };
}
