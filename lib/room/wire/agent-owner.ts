import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { sha256 } from '../../crypto/hash.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { RecentMap } from '../../recent-map.ts';
import { LABELS } from '../labels.ts';
import { sanitiseDisplayName } from '../names.ts';

/** A person's signed statement that a program acts for them. */
export type AgentOwnerAttestation = {
  /** The program's key. */
  readonly agent: string;
  /** The key of the person, who signs. */
  readonly principal: string;
  readonly issuedAt: Seconds;
  readonly expiresAt?: Seconds | undefined;
  readonly label?: string | undefined;
  readonly sig: string;
};

/**
 * `proof`: the attestation is short-lived and valid now, so rooms may admit an agent because of it. `claim`: the person signed
 * it once, which is enough to show whom the agent names as its owner.
 */
export type OwnershipStrength = 'proof' | 'claim';

/** The person for whom an agent acts, as other members see it. */
export type AgentOwner = Pick<AgentOwnerAttestation, 'principal' | 'label'> & { readonly strength: OwnershipStrength };

const AHEAD_SECONDS = 300;
const LONGEST_PROOF_SECONDS = 30 * 24 * 60 * 60;

/** Every presence and message of an agent has its attestation, so results are remembered. */
const verified = new RecentMap<string, true>(32);

export function readAgentOwner(value: unknown): AgentOwnerAttestation | null {
  if (!isRecord(value) || !isHexKeyInAnyCase(value.agent) || !isHexKeyInAnyCase(value.principal)) return null;
  const { issuedAt, expiresAt, label, sig } = value;
  if (!isTime(issuedAt) || !(expiresAt === undefined || isTime(expiresAt))) return null;
  if (!(label === undefined || typeof label === 'string')) return null;
  if (typeof sig !== 'string' || !/^[0-9a-f]{128}$/i.test(sig)) return null;
  return {
    agent: value.agent.toLowerCase(),
    principal: value.principal.toLowerCase(),
    issuedAt,
    expiresAt,
    label,
    sig: sig.toLowerCase(),
  };
}

/** The owner named in a presence or message, which was checked when it arrived. */
export function ownerIn(said: {
  readonly owner?: AgentOwnerAttestation | undefined;
  readonly ownerClaim?: AgentOwnerAttestation | undefined;
}): AgentOwner | null {
  const attestation = said.owner ?? said.ownerClaim;
  if (!attestation) return null;
  const { principal, label } = attestation;
  return { principal, label, strength: said.owner ? 'proof' : 'claim' };
}

/** Null when the attestation is not for this agent. */
export function weighOwnership(owner: AgentOwnerAttestation, agent: string, now: Seconds): OwnershipStrength | null {
  const { principal, issuedAt, expiresAt, label } = owner;
  if (owner.agent !== agent || principal === agent || issuedAt > now + AHEAD_SECONDS) return null;
  if (expiresAt !== undefined && expiresAt <= issuedAt) return null;
  if (label !== undefined && sanitiseDisplayName(label) !== label) return null;
  if (!isSigned(owner)) return null;
  const isProof = expiresAt !== undefined && expiresAt > now && expiresAt - issuedAt <= LONGEST_PROOF_SECONDS;
  return isProof ? 'proof' : 'claim';
}

function isSigned({ agent, principal, issuedAt, expiresAt, label, sig }: AgentOwnerAttestation): boolean {
  const text = [LABELS.agentOwner, agent, principal, issuedAt, expiresAt ?? '', label ?? ''].join(':');
  const key = `${sig}:${text}`;
  if (!verified.has(key) && !verifyDigest(sig, sha256(text), principal)) return false;
  verified.set(key, true);
  return true;
}

const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
