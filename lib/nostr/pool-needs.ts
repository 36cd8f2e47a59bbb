import type { Filter } from './event.ts';
import type { EventCheck } from './event-verifier.ts';
import type { PoolLinkNeeds } from './pool-links.ts';
import type { OwnBackground } from './pool-work.ts';
import type { RelayAuthenticationEntry } from './relay-identities.ts';
import type { Urgency } from './relay-turns.ts';
import type { IsSafe } from './relay-url.ts';
import { checkTorRelayUrl } from './tor-relay-url.ts';

export type RelayPoolNeeds = Omit<PoolLinkNeeds, 'wanted' | 'onChange' | 'ownDials'> & {
  /** `tor`: the relays are onion services. The pool authenticates at none, and shares no connection with other pools. */
  readonly profile?: 'direct' | 'tor';
  /** Starts each dial, request and publication. */
  readonly ownBackground?: OwnBackground;
  readonly authentication?: readonly RelayAuthenticationEntry[];
  /** A connection is probed only when nothing has come on it for this long. */
  readonly probeQuietMs?: number;
  /** How soon this pool's requests are sent after a pause, as things stand now. */
  urgency?(): Urgency;
  /** Says which events are valid where their signatures alone do not. Pools may share one. */
  readonly verify?: EventCheck;
  /** Added to each request for a single event, for relays that answer no other. */
  readonly within?: Filter;
  /** Says which addresses may be dialled, for an `openSocket` that reaches relays in another way. */
  readonly isSafeUrl?: IsSafe;
  /** Whether the relay is now a box of the person's own circle. */
  isCircle?(url: string): boolean;
};

const isTorRelay = (url: string): boolean => !!checkTorRelayUrl(url);

/** The same needs with the changes of their profile. */
export const inProfile = (needs: RelayPoolNeeds): RelayPoolNeeds =>
  needs.profile === 'tor' ? { ...needs, isSafeUrl: isTorRelay, sharedSockets: undefined } : needs;
