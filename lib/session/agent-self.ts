import { normaliseLightningAddress } from '../lightning-address.ts';
import type { RoomPolicy } from '../room/access/room-policy.ts';
import { type AgentOwnerAttestation, weighOwnership } from '../room/wire/agent-owner.ts';
import { type RosterEntry, readOwnership } from '../room/wire/roster-entry.ts';

/** What a program tells the room of itself, so that nobody takes it for a person. */
export type AgentSelf = {
  /** The word of the person for whom it acts. */
  readonly owner?: AgentOwnerAttestation | undefined;
  /** It wants to know when its messages arrive. */
  readonly requestReceipts?: boolean | undefined;
  /** A lightning address, for those who want to thank whoever runs it. */
  readonly zap?: string | undefined;
};

const NO_OWNER = 'this room admits only agents whose principal is a member, and this agent carries no ownership proof';

/** As its devices say it now: what proved its owner once may have run out since. */
export const agentEntry = (
  { owner, requestReceipts, zap }: AgentSelf,
  participant: string,
  now: number,
): Pick<RosterEntry, 'agent' | 'requestReceipts' | 'zap' | 'owner' | 'ownerClaim'> => ({
  agent: true,
  requestReceipts: requestReceipts || undefined,
  zap: (zap && normaliseLightningAddress(zap)) || undefined,
  ...readOwnership({ owner }, participant, now),
});

/** Throws when nobody in the room would believe the program, or let it stay. */
export function checkAgent(agent: AgentSelf, participant: string, policy: RoomPolicy | undefined, now: number): void {
  const { owner, ownerClaim } = agentEntry(agent, participant, now);
  if (agent.owner && !owner && !ownerClaim) {
    throw new Error('ownership proof rejected: it does not say for whom this agent acts');
  }
  if (policy?.agents === 'owned-by-members' && !owner) throw new Error(NO_OWNER);
}

/** Whether this person is proven to be the one for whom the program acts. */
export const isOwnedBy = (
  principal: string,
  owner: AgentOwnerAttestation | undefined,
  participant: string,
  now: number,
): boolean => owner?.principal === principal && weighOwnership(owner, participant, now) === 'proof';
