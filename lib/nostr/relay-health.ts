import type { RelayIdentity } from './auth-socket.ts';
import type { RelayLink, RelayRecord, RelayState } from './relay-link.ts';
import { type ReadEvidence, worstEvidence } from './relay-texts.ts';
import type { RelayDescription } from './transport.ts';

/** One relay as a pool sees it, for the person who looks at it. */
export type RelayHealth = RelayDescription &
  RelayRecord & {
    readonly state: RelayState | 'closed';
    /** Only for relays to which the pool authenticates. */
    readonly authentication?: 'allowed' | 'authenticated' | 'failed' | 'withdrawn' | undefined;
    /** The worst of what the relay last answered to the pool's subscriptions. */
    readonly readEvidence?: ReadEvidence | undefined;
  };

export function relayHealth(
  relay: RelayDescription,
  link: RelayLink | undefined,
  identity: RelayIdentity | null | undefined,
  answers: readonly (ReadEvidence | null)[],
): RelayHealth {
  return {
    ...link?.record,
    ...relay,
    state: link?.state ?? 'closed',
    authentication: identity === undefined ? undefined : authenticationState(link, identity),
    readEvidence: worstEvidence(answers),
  };
}

function authenticationState(link: RelayLink | undefined, identity: RelayIdentity | null) {
  if (!identity) return 'withdrawn';
  if (link?.barred) return 'failed';
  return link?.state === 'connected' ? 'authenticated' : 'allowed';
}
