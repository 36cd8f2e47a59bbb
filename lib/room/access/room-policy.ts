import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { publicKeyOf, signDigest, verifyDigest } from '../../crypto/nostr-keys.ts';
import { hexEquals } from '../hex.ts';
import { LABELS } from '../labels.ts';

/** How well a person is vouched for, in rising order. */
const TIERS = ['open', 'ken', 'kith', 'kin'] as const;
export type Tier = (typeof TIERS)[number];

/** Who may enter a room. It travels in the room's link; a room without one is open. */
export type RoomPolicy = {
  /** The least tier that a proof must carry. */
  readonly tier: Tier;
  /** Whose proofs the room trusts. */
  readonly admitted?: readonly string[];
  /** An agent enters only with its owner's proof, and only when the owner is a member. */
  readonly agents?: 'owned-by-members';
  /** When present, nobody else enters, whatever the tier. */
  readonly members?: readonly string[];
  /** The room keeps off the relays. */
  readonly quiet?: true;
};

/** Between this person and one other. */
export const isPrivateChat = (policy: RoomPolicy | null | undefined, participant: string): boolean =>
  policy?.members?.length === 2 && policy.members.includes(participant);

/** Whether the room is for listed people alone, and none of these is among them. */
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
  /** Whole seconds. */
  readonly expiresAt: number;
};

type ProofTerms = Pick<RozudovProof, 'participant' | 'expiresAt'> & {
  readonly tier: Tier;
  readonly roomId: string;
};

/** For those who vouch for people. */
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

/** The proof may come straight out of a stranger's request. */
export function evaluateAccess(
  policy: RoomPolicy,
  participant: string,
  proof: unknown,
  now: number,
  roomId: string,
): AccessDecision {
  if (policy.members && !includesKey(policy.members, participant)) return refused('not a member');
  if (policy.tier === 'open') return { admitted: true, reason: 'open room' };
  if (!isRecord(proof)) return refused('no rozudov proof');
  const fault = proofFault(policy, participant, readProof(proof), now, roomId);
  return fault ? refused(fault) : { admitted: true, reason: 'rozudov proof accepted' };
}

/** A missing or malformed field becomes a value that fails its own rule below. */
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

function proofFault(policy: RoomPolicy, participant: string, proof: RozudovProof, now: number, roomId: string) {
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
