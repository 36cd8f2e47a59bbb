import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { publicKeyOf, signDigest, verifyDigest } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { hexEquals } from '../hex.ts';
import { LABELS } from '../labels.ts';

/** How strongly an issuer vouches for a person, in rising order. */
const TIERS = ['open', 'ken', 'kith', 'kin'] as const;
export type Tier = (typeof TIERS)[number];

/** Who may enter a room. The policy travels in the room's link, and a room without one is open. */
export type RoomPolicy = {
  /** The lowest tier that a proof must have. */
  readonly tier: Tier;
  /** The issuers whose proofs the room trusts. */
  readonly admitted?: readonly string[];
  /** An agent may enter only with its owner's proof, and only when the owner is a member. */
  readonly agents?: 'owned-by-members';
  /** When present, only these people may enter, whatever their tier. */
  readonly members?: readonly string[];
  /** Relays cannot tell whether anything is said in the room. */
  readonly quiet?: true;
};

/** Whether the room is a private chat between this person and one other. */
export const isPrivateChat = (policy: RoomPolicy | null | undefined, participant: string): boolean =>
  policy?.members?.length === 2 && policy.members.includes(participant);

/** Whether the room is only for listed people, and none of these is listed. */
export const isClosedTo = (policy: RoomPolicy | null | undefined, people: readonly (string | undefined)[]): boolean =>
  policy?.members !== undefined && !policy.members.some((member) => people.includes(member));

/** An issuer vouches for one person in one room. */
export type RozudovProof = {
  readonly tier: string;
  readonly participant: string;
  readonly issuer: string;
  readonly room: string;
  readonly nonce: string;
  readonly sig: string;
  readonly expiresAt: Seconds;
};

type ProofTerms = Pick<RozudovProof, 'participant' | 'expiresAt'> & {
  readonly tier: Tier;
  readonly roomId: string;
};

/** Issues the proof with which a trusted issuer vouches for a person. */
export function issueRozudovProof(terms: ProofTerms, hostSk: Uint8Array): RozudovProof {
  const { tier, participant, roomId, expiresAt } = terms;
  const proof = {
    tier,
    participant: participant.toLowerCase(),
    issuer: publicKeyOf(hostSk),
    room: roomId.toLowerCase(),
    nonce: toHex(randomBytes(32)),
    expiresAt,
  };
  return { ...proof, sig: signDigest(proofDigest(proof), hostSk) };
}

export type AccessDecision = { readonly admitted: boolean; readonly reason: string };

const MAX_LISTED_KEYS = 256;

/** Reads the access policy of a link. Throws the sentence for the person when it is malformed. */
export function parseRoomPolicy(value: unknown): RoomPolicy | null {
  if (value === undefined || value === null) return null;
  if (!isRecord(value)) throw new Error('join URL carries a malformed access policy');

  const { tier, admitted, members, agents, quiet } = value;
  if (!isTier(tier)) throw new Error('join URL carries an access policy at an unknown tier');
  if (admitted !== undefined && !isKeyList(admitted)) throw new Error('join URL carries a malformed access policy');
  if (members !== undefined && !(isKeyList(members) && members.length > 0)) {
    throw new Error('join URL carries a malformed members list');
  }
  if (agents !== undefined && agents !== 'owned-by-members') {
    throw new Error('join URL carries an access policy with an unknown agent rule');
  }
  if (quiet !== undefined && !(quiet === true && members)) {
    throw new Error('join URL asks for a quiet room without a members list');
  }
  return {
    tier,
    ...(admitted && { admitted: admitted.map(lowerCase) }),
    ...(agents && { agents }),
    ...(members && { members: [...new Set(members.map(lowerCase))] }),
    ...(quiet && { quiet }),
  };
}

/** Decides whether a person may enter. The proof may come directly from a stranger's request. */
export function evaluateAccess(
  policy: RoomPolicy,
  participant: string,
  proof: unknown,
  now: Seconds,
  roomId: string,
): AccessDecision {
  if (policy.members && !includesKey(policy.members, participant)) return refused('not a member');
  if (policy.tier === 'open') return { admitted: true, reason: 'open room' };
  if (!isRecord(proof)) return refused('no rozudov proof');
  const fault = proofFault(policy, participant, readProof(proof), now, roomId);
  return fault ? refused(fault) : { admitted: true, reason: 'rozudov proof accepted' };
}

/** A missing or malformed field gets a value that fails its own check later. */
function readProof(value: Readonly<Record<string, unknown>>): RozudovProof {
  const text = (field: unknown) => (typeof field === 'string' ? field : '');
  return {
    tier: text(value.tier),
    participant: text(value.participant),
    issuer: text(value.issuer),
    room: text(value.room),
    nonce: text(value.nonce),
    sig: text(value.sig),
    expiresAt: typeof value.expiresAt === 'number' ? value.expiresAt : 0,
  };
}

function proofFault(policy: RoomPolicy, participant: string, proof: RozudovProof, now: Seconds, roomId: string) {
  if (!hexEquals(proof.participant, participant)) return 'proof names another participant';
  if (!hexEquals(proof.room, roomId)) return 'proof names another room';
  if (proof.expiresAt <= now) return 'expired';
  if (!includesKey(policy.admitted ?? [], proof.issuer)) return 'untrusted issuer';
  if (!isTier(proof.tier)) return 'unrecognised tier';
  if (TIERS.indexOf(proof.tier) < TIERS.indexOf(policy.tier)) return 'tier too low';
  return verifyDigest(proof.sig, proofDigest(proof), proof.issuer) ? null : 'bad signature';
}

function proofDigest({ tier, participant, room, nonce, expiresAt }: Omit<RozudovProof, 'sig'>): Uint8Array {
  return sha256([LABELS.rozudov, tier, participant, room, nonce, expiresAt].join(':'));
}

const refused = (reason: string): AccessDecision => ({ admitted: false, reason });

const lowerCase = (text: string) => text.toLowerCase();
const isTier = (value: unknown): value is Tier => TIERS.some((tier) => tier === value);
const includesKey = (keys: readonly string[], key: string) => keys.some((each) => hexEquals(each, key));
const isKeyList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= MAX_LISTED_KEYS && value.every(isHexKeyInAnyCase);
