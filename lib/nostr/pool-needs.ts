import type { Filter } from './event.ts';
import type { EventCheck } from './event-verifier.ts';
import type { PoolLinkNeeds } from './pool-links.ts';
import type { OwnBackground } from './pool-work.ts';
import type { RelayAuthenticationEntry } from './relay-identities.ts';
import type { Urgency } from './relay-turns.ts';
import type { IsSafe } from './relay-url.ts';
import { checkTorRelayUrl } from './tor-relay-url.ts';

export type RelayPoolNeeds = Omit<PoolLinkNeeds, 'wanted' | 'onChange' | 'ownDials'> & {
  /** `tor`: the relays are onion services. None learns who is there, and no connection is shared with other pools. */
  readonly profile?: 'direct' | 'tor';
  /** Starts each dial, question and publication. */
  readonly ownBackground?: OwnBackground;
  readonly authentication?: readonly RelayAuthenticationEntry[];
  /** A connection is probed only when nothing was heard on it for this long. */
  readonly probeQuietMs?: number;
  /** How soon this pool's questions are asked after a pause, as things stand now. */
  urgency?(): Urgency;
  /** Which events count, where their signatures alone don't say it. Pools may share one. */
  readonly verify?: EventCheck;
  /** Belongs to each question about a single event, where relays answer no other. */
  readonly within?: Filter;
  /** Which addresses may be dialled, where `openSocket` has a way of its own. */
  readonly isSafeUrl?: IsSafe;
  /** Whether the relay is a box of the person's own circle, now. */
  isCircle?(url: string): boolean;
};

const isTorRelay = (url: string): boolean => !!checkTorRelayUrl(url);

/** What a profile changes of them. */
export const inProfile = (needs: RelayPoolNeeds): RelayPoolNeeds =>
  needs.profile === 'tor' ? { ...needs, isSafeUrl: isTorRelay, sharedSockets: undefined } : needs;
