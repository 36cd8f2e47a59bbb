import {
  type CallAccess,
  isPrivateNode,
  isStandardNode,
  type NodePairing,
} from '../../../lib/call-relay-node/call-access.ts';
import type { LocalAddress, NodeTurnLogin } from '../../../lib/call-relay-node/turn-login.ts';
import type { CallDescriptor } from '../../../lib/room/wire/call-descriptor.ts';

/** The person's own node. The relay on this computer also says where it listens here. */
export type OwnNode = NodePairing & { readonly local?: LocalAddress };

export type KeptLogin = {
  readonly access: CallAccess;
  readonly login: NodeTurnLogin;
  /** When the device got the login, by the steady clock. */
  readonly fetchedAt: number;
};

/** What this device knows of the call relays in a room. The functions below give the next value and change none. */
export type KnownRelays = {
  readonly pairing: OwnNode | null;
  /** Other members may use the person's own node. */
  readonly sharing: boolean;
  /** Access to the person's own node for this room. */
  readonly grant: CallAccess | null;
  /** The relay that the room's newest call descriptor names. */
  readonly offer: CallAccess | null;
  /** The relay that this device's calls use, and try first at the next visit. */
  readonly inUse: CallAccess | null;
  /** Tokens of the grants that this device has taken back. */
  readonly revoked: ReadonlySet<string>;
  /** The logins that this device has at relays, by `keyOf` the access to each. */
  readonly logins: ReadonlyMap<string, KeptLogin>;
  /** Answers of nodes count only in the term in which they were asked for. */
  readonly term: number;
};

/** Whether this device may use the relay, with regard to whose it is. */
export type IsUsable = (access: CallAccess) => boolean;

/** A device vouches for newcomers only at a node that has let it in lately. */
const VOUCH_FOR_MS = 600_000;

export const knownAtFirst = (
  first: Pick<KnownRelays, 'pairing' | 'sharing'> & { readonly kept: CallAccess | null },
): KnownRelays => ({
  pairing: first.pairing,
  sharing: first.sharing,
  grant: null,
  offer: null,
  inUse: first.kept,
  revoked: new Set(),
  logins: new Map(),
  term: 0,
});

export const keyOf = ({ endpoint, token }: CallAccess): string => `${endpoint}:${token}`;

export const isOwn = ({ pairing }: KnownRelays, { endpoint }: CallAccess): boolean => endpoint === pairing?.endpoint;

/** The member whose relay it is. Null unless exactly one says so: others only pass on what they have heard. */
export function hostOf(descriptors: readonly CallDescriptor[], { endpoint, token }: CallAccess): string | null {
  const hosts = new Set(
    descriptors
      .filter(({ wirrel }) => wirrel?.endpoint === endpoint && wirrel.token === token && !wirrel.relayed)
      .map(({ participant }) => participant),
  );
  const [host = null] = hosts;
  return hosts.size === 1 ? host : null;
}

/** Gives the same value when the offer changes nothing. */
export function withOffer(known: KnownRelays, offer: CallAccess): KnownRelays {
  const { offer: before, inUse } = known;
  if ((isPrivateNode(offer) && !isOwn(known, offer)) || known.revoked.has(offer.token)) return known;
  const isKnown = before !== null && keyOf(before) === keyOf(offer) && before.node?.id === offer.node?.id;
  if (isKnown && before.expiresAt === offer.expiresAt) return known;
  if (known.pairing && known.grant) return { ...known, offer };
  const isSame = inUse !== null && keyOf(inUse) === keyOf(offer);
  const expiresAt = isSame ? Math.max(inUse.expiresAt, offer.expiresAt) : offer.expiresAt;
  return { ...known, offer, inUse: { ...offer, expiresAt } };
}

export const withGrant = (known: KnownRelays, grant: CallAccess): KnownRelays => ({ ...known, grant, inUse: grant });

/** The node takes the grant no more, so another one is needed. */
export const withoutGrant = (known: KnownRelays): KnownRelays => ({ ...known, grant: null });

/** A node that gives a login also says until when the access holds, and may show a newer card of itself. */
export function withLogin(known: KnownRelays, kept: KeptLogin): KnownRelays {
  const { access, login } = kept;
  const { node = access.node, accessExpiresAt } = login;
  const renewed = { ...access, expiresAt: accessExpiresAt, ...(node && { node }) };
  const logins = new Map(known.logins).set(keyOf(access), kept);
  if (!known.grant) return { ...known, logins, inUse: renewed };
  return isGrant(known, access) ? { ...known, logins, grant: renewed, inUse: renewed } : { ...known, logins };
}

export const isGrant = ({ grant }: KnownRelays, access: CallAccess): boolean =>
  grant !== null && keyOf(grant) === keyOf(access);

/** The grant by which others use the person's own node. It may still be the one of the last visit. */
export const lentGrant = (known: KnownRelays): CallAccess | null =>
  known.grant ?? (known.inUse && isOwn(known, known.inUse) ? known.inUse : null);

/** Ends sharing, and with it the grant by which other members use the person's own node. */
export function withoutSharing(known: KnownRelays, now: number): KnownRelays {
  const lent = lentGrant(known);
  const revoked = lent ? new Set(known.revoked).add(lent.token) : known.revoked;
  const next = { ...known, sharing: false, grant: null, revoked, term: known.term + 1 };
  return { ...next, inUse: isLive(next, next.offer, now) ? next.offer : null };
}

export const withPairing = (known: KnownRelays, pairing: OwnNode | null): KnownRelays => ({
  ...known,
  pairing,
  grant: null,
  inUse: known.offer,
  logins: new Map(),
  term: known.term + 1,
});

export function withoutEndedLogins(known: KnownRelays, now: number): KnownRelays {
  const living = [...known.logins].filter(
    ([, { access, login }]) => login.expiresAt > now && !known.revoked.has(access.token),
  );
  return living.length === known.logins.size ? known : { ...known, logins: new Map(living) };
}

function isLive({ revoked }: KnownRelays, access: CallAccess | null, now: number): access is CallAccess {
  return access !== null && access.expiresAt > now && !revoked.has(access.token);
}

/** Each relay once that a login can be asked of, the person's own first. */
export function livingRelays(known: KnownRelays, now: number): readonly CallAccess[] {
  const living = [known.grant, known.inUse, known.offer].filter((access) => isLive(known, access, now));
  return [...new Map(living.map((access) => [keyOf(access), access])).values()];
}

/** How long the login at this relay still holds, in seconds. Not above 0 without one. */
export const loginSecondsLeft = ({ logins }: KnownRelays, access: CallAccess, now: number): number =>
  (logins.get(keyOf(access))?.login.expiresAt ?? 0) - now;

/** Logins of a relay that this device may no longer use are left out, also while they hold. */
export const usableLogins = ({ logins }: KnownRelays, isUsable: IsUsable): readonly NodeTurnLogin[] =>
  [...logins.values()].filter(({ access }) => isUsable(access)).map(({ login }) => login);

/** The relay that this device could use if the person agreed. */
export const blockedRelay = (known: KnownRelays, now: number, isUsable: IsUsable): CallAccess | null =>
  [known.inUse, known.offer].filter((access) => isLive(known, access, now)).find((access) => !isUsable(access)) ?? null;

/** The person's own relay, while other members can use it. */
export function hostedRelay(known: KnownRelays, now: number): CallAccess | null {
  const { grant, sharing } = known;
  return sharing && isLive(known, grant, now) && isStandardNode(grant) ? grant : null;
}

/** The relay at this address, if members can test it. */
export const relayToTest = (known: KnownRelays, endpoint: string, now: number): CallAccess | null =>
  [known.offer, known.inUse, known.grant]
    .filter((access) => isLive(known, access, now))
    .find((access) => access.endpoint === endpoint && isStandardNode(access)) ?? null;

/** Another member's relay, at which this device can vouch for newcomers. */
export function relayToVouchAt(known: KnownRelays, now: number, steadyMs: number): CallAccess | null {
  const others = [known.offer, known.inUse].filter((access) => isLive(known, access, now) && !isOwn(known, access));
  const fetchedAt = (access: CallAccess) => known.logins.get(keyOf(access))?.fetchedAt ?? Number.NEGATIVE_INFINITY;
  return others.find((access) => access && steadyMs - fetchedAt(access) <= VOUCH_FOR_MS) ?? null;
}

/**
 * The relay that this device names to the room. It passes on another member's as well, so that newcomers hear of that relay while
 * its owner is away.
 */
export function relayToPublish(known: KnownRelays, now: number, isUsable: IsUsable): CallAccess | null {
  const access = known.sharing ? (known.grant ?? known.inUse) : known.inUse;
  if (!isLive(known, access, now)) return null;
  if (!isOwn(known, access)) return isUsable(access) ? { ...access, relayed: true } : null;
  return known.sharing || access.token === known.offer?.token ? access : null;
}
