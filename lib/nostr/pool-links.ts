import { AuthenticatingRelaySocket } from './auth-socket.ts';
import type { PoolWork } from './pool-work.ts';
import type { OpenSocket } from './relay-client.ts';
import { type RelayIdentities, WITHDRAWN } from './relay-identities.ts';
import { RelayLink, type RelayLinkNeeds, type RelayNeeds, type SharedSockets } from './relay-link.ts';
import { guardSends, reportBusyRelays } from './socket-wrappers.ts';
import { dialAsWork } from './sockets/owned-socket.ts';
import type { RelayDescription } from './transport.ts';

/** A pool's connections by relay. A new choice of relays makes a new map. */
export type PoolLinks = ReadonlyMap<string, RelayLink>;

export type PoolLinkNeeds = RelayNeeds & {
  /** Used instead of the pool's own connections while the pool authenticates at no relay. */
  readonly sharedSockets?: SharedSockets | undefined;
  /** The time limit for one authentication, including the person's approval. */
  readonly authenticationTimeoutMs?: number;
  /** Asked before each frame. A frame that it refuses is dropped without an error. */
  frameGuard?(frame: string): boolean;
  /** When present, each dial runs as one of its tasks. */
  readonly ownDials?: PoolWork | undefined;
  /** Whether the pool reads from the relay. */
  wanted(url: string): boolean;
  readonly onChange: RelayLinkNeeds['onChange'];
};

const AUTHENTICATION_MS = 30_000;
const SHORTEST_AUTHENTICATION_MS = 100;
const LONGEST_AUTHENTICATION_MS = 120_000;
/** A connection that waits for a person's approval gets this much more time. */
const CONNECT_ALLOWANCE_MS = 8_000;

/** Throws when one of the pool's times makes no sense. */
export function checkWaits(reconnectJitterMs = 0, probeQuietMs = 0, authenticationMs = AUTHENTICATION_MS): void {
  const isWait = (value: number) => Number.isFinite(value) && value >= 0;
  if (!isWait(reconnectJitterMs)) throw new Error('Invalid reconnect jitter');
  if (!isWait(probeQuietMs)) throw new Error('Invalid probe quiet period');
  const isDeadline = authenticationMs >= SHORTEST_AUTHENTICATION_MS && authenticationMs <= LONGEST_AUTHENTICATION_MS;
  if (!Number.isSafeInteger(authenticationMs) || !isDeadline) throw new Error('Invalid relay authentication deadline');
}

export function createLinks(
  relays: readonly RelayDescription[],
  identities: RelayIdentities,
  { sharedSockets, authenticationTimeoutMs: deadlineMs = AUTHENTICATION_MS, ...needs }: PoolLinkNeeds,
): PoolLinks {
  const shared = identities.size === 0 ? sharedSockets : undefined;
  const openOwn = underControl(
    reportBusyRelays(needs.openSocket, (url) => needs.backoff?.refusedUpgrade(url)),
    needs,
  );
  const openShared = shared && underControl(shared.openSocket, needs);
  const links = new Map<string, RelayLink>();
  for (const { url, read } of relays) {
    const identity = identities.get(url);
    const openSocket = identity ? authenticating(() => links.get(url)) : (openShared ?? openOwn);
    const link = new RelayLink({
      ...needs,
      url,
      openSocket,
      sharedSockets: shared,
      approvalMs: identity ? deadlineMs + CONNECT_ALLOWANCE_MS : undefined,
      wanted: () => read && needs.wanted(url),
    });
    links.set(url, link);
  }
  return links;

  function authenticating(linkOf: () => RelayLink | undefined): OpenSocket {
    const isCurrent = () => {
      const link = linkOf();
      return !!link && !link.closed && !link.barred;
    };
    return (url) =>
      new AuthenticatingRelaySocket(url, {
        openSocket: openOwn,
        clock: needs.clock,
        deadlineMs,
        isCurrent,
        identityFor: (relay) => identities.get(relay) ?? null,
        // asking again would disturb the person again: the relay stays away until the pool reconnects
        onFailure: (_url, text) => linkOf()?.bar(text),
      });
  }
}

function underControl(openSocket: OpenSocket, { frameGuard, ownDials }: PoolLinkNeeds): OpenSocket {
  const guarded = frameGuard ? guardSends(openSocket, frameGuard) : openSocket;
  return ownDials ? dialAsWork(guarded, ownDials) : guarded;
}

/** Call this only once the pool has the links: what a barred link reports is about the new ones. */
export function barWithdrawn(links: PoolLinks, identities: RelayIdentities): void {
  for (const [url, identity] of identities) if (identity === null) links.get(url)?.bar(WITHDRAWN);
}
