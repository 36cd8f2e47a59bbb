/*
 * Checks a stored keeper's inbox as a whole before it is treated as typed data.
 * checkKeeperInboxState first takes checkedAt, builds from it the shapes that bound the other
 * times, then compares entries with one another, and at last goes through each prompt with its
 * approval and outcomes. The later steps read fields without looking at their types, so they
 * depend on the earlier ones. Nothing is repaired: the first mismatch throws InvalidVaultError.
 */
import { isHexKey, isPositiveInteger, isRecord } from '../../check.ts';
import { isRouteId } from '../../device-link/ports.ts';
import { InvalidVaultError } from '../custody/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { standaloneRevocationId } from './bindings.ts';
import { isAscending, isOneOf, isSocketAddress, isTime, isTimeUpTo } from './fields.ts';
import {
  type ApprovedGrant,
  checkKeeperRequestApproval,
  type KeeperRequestApproval,
  type ReceivedRequest,
} from './keeper-approval.ts';
import { isRevocationRequest } from './request.ts';

/** What a keeper knows of the requests about lost devices that came to them. */
export type KeeperInboxState = {
  readonly keeper: string;
  /** Nothing here is later. Whole seconds, as are all times here. */
  readonly checkedAt: number;
  /** The events that were read already. */
  readonly seen: readonly { readonly id: string; readonly receivedAt: number }[];
  readonly prompts: readonly RevocationPrompt[];
  /**
   * Times, oldest first. Two may be equal.
   */
  readonly attempts?: readonly number[];
  /** How far the keeper's relays were read. */
  readonly scan?: {
    readonly cursors: readonly { readonly relay: string; readonly until: number }[];
    readonly lastPageAt: number | null;
    readonly nextRelay: string | null;
  };
  /** The state of reading the keeper's home servers, like that of the relays. */
  readonly privateScan?: {
    readonly cursors: readonly PrivateCursor[];
    readonly lastPageAt: number | null;
  };
  /** The relays on which the keeper reads such requests. */
  readonly directory?: { readonly at: number; readonly complete: boolean; readonly relays: readonly string[] };
  /** People about whom the keeper is not asked again before. */
  readonly promptAfter?: readonly { readonly sender: string; readonly until: number }[];
};

/**
 * Keeper, route and address together name a cursor, so one address may appear twice with different
 * routes.
 */
type PrivateCursor = {
  readonly eventUrl: string;
  readonly keeper: string;
  readonly routeId: string;
  readonly until: number;
};

/** One request, and the keeper's answer. */
export type RevocationPrompt = ReceivedRequest & {
  /**
   * 'approved' needs an approval, 'done' may stand with or without one, and 'pending' and
   * 'dismissed' may not have one.
   */
  readonly state: 'pending' | 'dismissed' | 'approved' | 'done';
  readonly deferredUntil?: number;
  readonly revision?: number;
  readonly approval?: KeeperRequestApproval;
  /**
   * Allowed only beside an approval, in ascending order of reference. While the state is
   * 'approved', some grants may still lack an outcome.
   */
  readonly grantOutcomes?: readonly GrantOutcome[];
};

type GrantOutcome = { readonly node: string; readonly reference: string; readonly at: number } & (
  | { readonly outcome: 'revoked' | 'route-unavailable' }
  /** The grant had run out, by the clocks of the home server and of the keeper. */
  | { readonly outcome: 'no-live'; readonly recordDigest: string; readonly evidence: ExpiryEvidence }
);

type ExpiryEvidence = {
  readonly node: string;
  readonly reference: string;
  readonly installation: string;
  readonly expiration: number;
  readonly boxTime: number;
  readonly phoneTime: number;
  readonly observedAt: number;
  /** The device and permission under which the keeper has looked. */
  readonly binding: {
    readonly persona: string;
    readonly principal: string;
    readonly generation: number;
    readonly revision: string;
  };
};

const MOST_SEEN = 1024;
const MOST_PROMPTS = 64;
const MOST_ATTEMPTS = 8;
const MOST_RELAYS = 6;
const MOST_BOXES = 16;
const MOST_SENDERS = 1024;
const MOST_OUTCOMES = 256;
const LONGEST_PRINCIPAL = 2048;
const LONGEST_REVISION = 256;
/** The longest time for which a question may be put off. */
const LONGEST_WAIT_SECONDS = 3600;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 600;

const STATES = ['pending', 'dismissed', 'approved', 'done'] as const;

const isNullOr = (fits: (value: unknown) => boolean) => (value: unknown) => value === null || fits(value);
/**
 * The length counts UTF-16 units, not bytes, and an empty string fails.
 */
const isTextUpTo = (longest: number) => (value: unknown) =>
  typeof value === 'string' && value !== '' && value.length <= longest;

const EVIDENCE: Shape = {
  node: isHexKey,
  reference: isHexKey,
  installation: isHexKey,
  expiration: isPositiveInteger,
  boxTime: isTime,
  phoneTime: isTime,
  observedAt: isTime,
  binding: (value) =>
    hasShape(value, {
      persona: isHexKey,
      principal: isTextUpTo(LONGEST_PRINCIPAL),
      generation: isTime,
      revision: isTextUpTo(LONGEST_REVISION),
    }),
};
const OUTCOME: Shape = {
  node: isHexKey,
  reference: isHexKey,
  at: isTime,
  outcome: isOneOf('revoked', 'route-unavailable', 'no-live'),
};
/**
 * The shape lets these two stand or be absent with any outcome. isOutcomeOf then demands them for
 * 'no-live' and forbids them for the others.
 */
const OUTCOME_OPTIONAL: Shape = { recordDigest: isHexKey, evidence: (value) => hasShape(value, EVIDENCE) };

export function checkKeeperInboxState(value: unknown): asserts value is KeeperInboxState {
  const checkedAt = isRecord(value) ? value.checkedAt : null;
  // checkedAt bounds the other times, so it must be a valid time itself before the shapes can be
  // built from it.
  if (!isTime(checkedAt) || !hasShape(value, shapeAt(checkedAt), optionalAt(checkedAt))) throw damaged();
  const inbox = value as KeeperInboxState;
  if (!isConsistent(inbox)) throw damaged();
  for (const prompt of inbox.prompts) checkPrompt(prompt, inbox);
}

const damaged = () => new InvalidVaultError('Invalid MLS revocation inbox');

/**
 * Built anew for each check, because the bounds move with checkedAt. With checkedAt 10000, a
 * receivedAt of 10500 fails, while a deferredUntil of 13000 passes, as it may lie up to 3600
 * seconds ahead.
 */
function shapeAt(checkedAt: number): Shape {
  const isPast = isTimeUpTo(checkedAt);
  const prompt = {
    operation: isHexKey,
    receivedAt: isPast,
    request: isRevocationRequest,
    state: isOneOf(...STATES),
  };
  const promptOptional = {
    deferredUntil: isTimeUpTo(checkedAt + LONGEST_WAIT_SECONDS),
    revision: isPositiveInteger,
    // looked at together with the request
    approval: isRecord,
    grantOutcomes: listOf(MOST_OUTCOMES, (value) => hasShape(value, { ...OUTCOME, at: isPast }, OUTCOME_OPTIONAL)),
  };
  return {
    keeper: isHexKey,
    checkedAt: isTime,
    seen: listOf(MOST_SEEN, (value) => hasShape(value, { id: isHexKey, receivedAt: isPast })),
    prompts: listOf(MOST_PROMPTS, (value) => hasShape(value, prompt, promptOptional)),
  };
}

function optionalAt(checkedAt: number): Shape {
  const isPast = isTimeUpTo(checkedAt);
  const cursor = { relay: isSocketAddress, until: isPast };
  const privateCursor = { eventUrl: isSocketAddress, keeper: isHexKey, routeId: isRouteId, until: isPast };
  const wait = { sender: isHexKey, until: isTimeUpTo(checkedAt + LONGEST_WAIT_SECONDS) };
  const scan = {
    cursors: listOf(MOST_RELAYS, (value) => hasShape(value, cursor)),
    lastPageAt: isNullOr(isPast),
    nextRelay: isNullOr(isSocketAddress),
  };
  const privateScan = {
    cursors: listOf(MOST_BOXES, (value) => hasShape(value, privateCursor)),
    lastPageAt: isNullOr(isPast),
  };
  const directory = { at: isPast, complete: isOneOf(true, false), relays: listOf(MOST_RELAYS, isSocketAddress) };
  return {
    attempts: listOf(MOST_ATTEMPTS, isPast),
    scan: (value) => hasShape(value, scan),
    privateScan: (value) => hasShape(value, privateScan),
    directory: (value) => hasShape(value, directory),
    promptAfter: listOf(MOST_SENDERS, (value) => hasShape(value, wait)),
  };
}

/**
 * Holds the rules between entries, which the shape of a single entry cannot see. Absent lists
 * count as empty and pass. A directory that is not complete must name no relays, while a complete
 * one may also be empty. The keeper may not be among the senders who have to wait.
 */
function isConsistent({ keeper, seen, prompts, attempts = [], promptAfter = [], ...read }: KeeperInboxState): boolean {
  const { scan, privateScan, directory } = read;
  return (
    areDistinct(seen.map(({ id }) => id)) &&
    areDistinct(prompts.map(({ operation }) => operation)) &&
    attempts.every((at, index) => index === 0 || at >= (attempts[index - 1] as number)) &&
    areDistinct((scan?.cursors ?? []).map(({ relay }) => relay)) &&
    areDistinct((privateScan?.cursors ?? []).map(({ eventUrl, ...of }) => `${of.keeper} ${of.routeId} ${eventUrl}`)) &&
    (directory === undefined || directory.complete || directory.relays.length === 0) &&
    areDistinct(directory?.relays ?? []) &&
    areDistinct(promptAfter.map(({ sender }) => sender)) &&
    promptAfter.every(({ sender }) => sender !== keeper)
  );
}

/**
 * Ties a prompt to this keeper and to its own request. The operation is computed again from
 * sender, keeper and device, and operations are distinct, so a sender's device has at most one
 * prompt here. With receivedAt 1000, a request made at 1600 passes and one made at 1601 fails, and
 * its expiration must be at least 1001.
 */
function checkPrompt(prompt: RevocationPrompt, { keeper, checkedAt }: KeeperInboxState): void {
  const { operation, receivedAt, request, state, deferredUntil, approval, grantOutcomes = [] } = prompt;
  const isOpen = state === 'pending' || state === 'approved';
  const isAgreed = state === 'approved' || state === 'done';
  const isWhole =
    request.keeper === keeper &&
    operation === standaloneRevocationId(request.sender, keeper, request.device) &&
    request.createdAt <= receivedAt + AHEAD_SECONDS &&
    request.expiration > receivedAt &&
    (deferredUntil === undefined || isOpen) &&
    (approval ? isAgreed : state !== 'approved' && prompt.grantOutcomes === undefined);
  if (!isWhole) throw damaged();
  if (!approval) return;

  // So far the approval is only known to be a record. This call proves its fields, and that it has
  // at least one grant and was given before the request expired, so it must come before grants is
  // read.
  checkKeeperRequestApproval(approval, prompt);
  const { approvedAt, grants } = approval;
  // A 'no-live' outcome counts towards the length but keeps the prompt from being done. With two
  // grants, 'revoked' and 'no-live' pass under 'approved' and fail under 'done'.
  const isDone = grantOutcomes.length === grants.length && grantOutcomes.every(({ outcome }) => outcome !== 'no-live');
  const areOutcomes =
    approvedAt <= checkedAt &&
    (state !== 'done' || isDone) &&
    isAscending(grantOutcomes.map(({ reference }) => reference)) &&
    grantOutcomes.every((outcome) => isOutcomeOf(outcome, approval, keeper));
  if (!areOutcomes) throw damaged();
}

function isOutcomeOf(outcome: GrantOutcome, { approvedAt, grants }: KeeperRequestApproval, keeper: string): boolean {
  const { node, reference, at } = outcome;
  // Node and reference must both match the same approved grant, so an outcome for a grant outside
  // the approval is refused.
  const grant = grants.find((each) => each.node === node && each.reference === reference);
  if (!grant || at < approvedAt) return false;
  if (outcome.outcome === 'no-live') return isEvidenceOf(outcome, grant, keeper);
  // Looks for the keys themselves, so even a key that holds undefined is refused here.
  return !('recordDigest' in outcome) && !('evidence' in outcome);
}

function isEvidenceOf(
  { at, recordDigest, evidence }: Extract<GrantOutcome, { outcome: 'no-live' }>,
  { node, reference, expiration }: ApprovedGrant,
  keeper: string,
): boolean {
  // The type promises both, but the shape has them as optional, so they can be absent here.
  if (recordDigest === undefined || evidence === undefined) return false;
  const { boxTime, phoneTime, observedAt, binding } = evidence;
  // The grant must have run out by the slower of the two clocks: with expiration 60, phoneTime 100
  // and boxTime 59 the minimum is 59, and the evidence fails. A grant without an expiration cannot
  // match either, since the evidence must hold a positive integer. The look itself may not be
  // later than the outcome it supports.
  return (
    evidence.node === node &&
    evidence.reference === reference &&
    evidence.expiration === expiration &&
    evidence.expiration <= Math.min(phoneTime, boxTime) &&
    observedAt === phoneTime &&
    observedAt <= at &&
    binding.persona === keeper
  );
}
