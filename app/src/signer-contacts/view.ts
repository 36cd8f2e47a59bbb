import type { Seconds } from '../../../lib/flow/clock.ts';
import type { ContactsPairing } from './pairing.ts';
import {
  type CheckRecord,
  type ProjectedContact,
  type Projection,
  TIERS,
  type Tier,
  type Verification,
} from './projection.ts';
import { BLOCKS, CHECK_RECORDS, CHECKS, DIRECTORY, type Scope, TIER } from './scopes.ts';

/** A contact in the person's signer application. */
export type SignerContact = {
  readonly pubkey: string;
  readonly name: string | null;
  readonly tier: Tier | null;
  readonly verification: Verification | null;
  readonly checks: readonly CheckRecord[];
};

/**
 * `unavailable`: the kept contacts cannot be read, so it is unknown who is blocked. `lapsed`: the application has shared nothing
 * new for a month.
 */
export type ContactsStatus = 'disconnected' | 'unavailable' | 'waiting' | 'revoked' | 'lapsed' | 'stale' | 'ready';

export type SignerContactsView = {
  readonly status: ContactsStatus;
  readonly contacts: readonly SignerContact[];
  readonly blocked: ReadonlySet<string>;
  readonly isTruncated: boolean;
  /** When the application made this copy. */
  readonly issuedAt: Seconds | null;
};

/** What is known of a grant's contacts. */
export type ContactsState = {
  readonly pairing: ContactsPairing;
  readonly projection: Projection | null;
  /** The event that brought it: the signer is not asked about it again. */
  readonly eventId: string | null;
  /** Stays after the application has withdrawn the grant. */
  readonly blocked: readonly string[];
};

const LAPSED_SECONDS = 30 * 24 * 60 * 60;

const nothing = (status: ContactsStatus, blocked: readonly string[] = []): SignerContactsView => ({
  status,
  contacts: [],
  blocked: new Set(blocked),
  isTruncated: false,
  issuedAt: null,
});

export const NO_CONTACTS = nothing('disconnected');
export const UNAVAILABLE = nothing('unavailable');

/** Whether a copy is what was granted. */
export const isGranted = (projection: Projection, { grantId, scopes, maxStalenessSeconds }: ContactsPairing): boolean =>
  projection.grantId === grantId &&
  projection.scopes.every((scope) => scopes.includes(scope)) &&
  projection.expiresAt - projection.issuedAt <= maxStalenessSeconds;

/** The state after a copy has come. The same object when that changes nothing. */
export function mergeProjection(state: ContactsState, projection: Projection, eventId: string): ContactsState {
  const { projection: known, blocked } = state;
  const isNewer =
    !known ||
    projection.publishedAt > known.publishedAt ||
    (projection.publishedAt === known.publishedAt && projection.maxClock > known.maxClock);
  if (projection.isRevoked) {
    const newest = isNewer || !known ? projection : known;
    return { ...state, projection: { ...newest, isRevoked: true, contacts: [] }, eventId, blocked };
  }
  if (!isNewer) return state;
  const blockedNow = projection.contacts.filter(({ isBlocked }) => isBlocked).flatMap(keysOf);
  return { ...state, projection, eventId, blocked: [...new Set(blockedNow)] };
}

const keysOf = ({ identities }: ProjectedContact) => identities.map(({ pubkey }) => pubkey);

export function contactsView({ pairing, projection, blocked }: ContactsState, now: Seconds): SignerContactsView {
  if (!projection) return nothing('waiting', blocked);
  if (projection.isRevoked) return nothing('revoked', blocked);
  const { issuedAt, expiresAt, isTruncated } = projection;
  const can = (scope: Scope) => projection.scopes.includes(scope) && pairing.scopes.includes(scope);
  if (!can(DIRECTORY) || !can(BLOCKS)) return UNAVAILABLE;
  if (now >= expiresAt + LAPSED_SECONDS) return { ...nothing('lapsed', blocked), issuedAt };
  const isFresh = now < expiresAt;
  const shows = (scope: Scope) => isFresh && can(scope);

  const contacts = new Map<string, SignerContact>();
  for (const contact of projection.contacts) {
    for (const { pubkey, verification } of contact.identities) {
      if (blocked.includes(pubkey)) continue;
      const isOfKey = (check: CheckRecord) => check.pubkey === pubkey && check.checkedAt <= now * 1000;
      const found: SignerContact = {
        pubkey,
        name: contact.name || null,
        tier: shows(TIER) ? contact.tier : null,
        verification: shows(CHECKS) ? verification : null,
        checks: shows(CHECK_RECORDS) ? contact.checks.filter(isOfKey) : [],
      };
      const before = contacts.get(pubkey);
      contacts.set(pubkey, before ? inCommon(before, found) : found);
    }
  }
  return {
    contacts: [...contacts.values()],
    blocked: new Set(blocked),
    isTruncated,
    issuedAt,
    status: isFresh ? 'ready' : 'stale',
  };
}

/** One key may stand under two contacts: only what both say is believed. */
const inCommon = (one: SignerContact, other: SignerContact): SignerContact => ({
  pubkey: one.pubkey,
  name: one.name === other.name ? one.name : null,
  tier: one.tier && other.tier ? (TIERS[Math.min(TIERS.indexOf(one.tier), TIERS.indexOf(other.tier))] ?? null) : null,
  verification: one.verification === other.verification ? one.verification : null,
  checks: one.checks.filter((check) => other.checks.some((same) => JSON.stringify(same) === JSON.stringify(check))),
});
