import type { RelayIdentity } from './auth-socket.ts';
import type { RelayLink, RelayRecord, RelayState } from './relay-link.ts';
import { type ReadEvidence, worstEvidence } from './relay-texts.ts';
import type { RelayDescription } from './transport.ts';

/** The state of one relay in a pool, for the person who looks at the list of relays. */
export type RelayHealth = RelayDescription &
  RelayRecord & {
    readonly state: RelayState | 'closed';
    /** Present only for relays at which the pool authenticates. */
    readonly authentication?: 'allowed' | 'authenticated' | 'failed' | 'withdrawn' | undefined;
    /** The worst of the relay's latest answers to the pool's subscriptions. */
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
