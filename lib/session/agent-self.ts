import type { Seconds } from '../flow/clock.ts';
import { normaliseLightningAddress } from '../lightning-address.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { type AgentOwnerAttestation, weighOwnership } from '../room/wire/agent-owner.ts';
import { type RosterEntry, readOwnership } from '../room/wire/roster-entry.ts';

/** What a program tells the room about itself, so that members do not take it for a person. */
export type AgentSelf = {
  /** The signed statement of the person for whom it acts. */
  readonly owner?: AgentOwnerAttestation | undefined;
  /** The program wants to know when its messages arrive. */
  readonly requestReceipts?: boolean | undefined;
  /** A lightning address, for members who want to thank the person who runs the program. */
  readonly zap?: string | undefined;
};

const NO_OWNER = 'this room admits only agents whose principal is a member, and this agent carries no ownership proof';

/** The fields of the program's present roster entry. The proof of its owner may have expired since it was made. */
export const agentEntry = (
  { owner, requestReceipts, zap }: AgentSelf,
  participant: string,
  now: Seconds,
): Pick<RosterEntry, 'agent' | 'requestReceipts' | 'zap' | 'owner' | 'ownerClaim'> => ({
  agent: true,
  requestReceipts: requestReceipts || undefined,
  zap: (zap && normaliseLightningAddress(zap)) || undefined,
  ...readOwnership({ owner }, participant, now),
});

/** Throws when the members' programs would not accept the program in the room. */
export function checkAgent(agent: AgentSelf, participant: string, policy: RoomPolicy | undefined, now: Seconds): void {
  const { owner, ownerClaim } = agentEntry(agent, participant, now);
  if (agent.owner && !owner && !ownerClaim) {
    throw new Error('ownership proof rejected: it does not say for whom this agent acts');
  }
  if (policy?.agents === 'owned-by-members' && !owner) throw new Error(NO_OWNER);
}

/** Whether this person is the proven owner of the program. */
export const isOwnedBy = (
  principal: string,
  owner: AgentOwnerAttestation | undefined,
  participant: string,
  now: Seconds,
): boolean => owner?.principal === principal && weighOwnership(owner, participant, now) === 'proof';
