import { isHexKey, isPositiveInteger } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { isRouteId } from '../../device-link/ports.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { InvalidVaultError } from '../custody/types.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { standaloneRevocationId } from './bindings.ts';
import { areSortedPlaces, isOneOf, isTime, REVOCATION_REQUEST_LIFETIME } from './fields.ts';
import { readRequestWrap } from './request-wrap.ts';

/** Which devices a person could ask their keepers to take out, and what became of each request. */
export type StandaloneRevocationState = {
  /** No request may be dated earlier. Whole seconds, as are all times here. */
  readonly checkedAt: number;
  /** The observations, one for each operation. */
  readonly observations: readonly RevocationObservation[];
};

/** A device of the person that was seen in groups of one keeper. It is noted ahead, for when the device is lost. */
export type RevocationObservation = {
  readonly operation: string;
  readonly sender: string;
  readonly keeper: string;
  readonly device: string;
  readonly sessions: readonly string[];
  readonly boxes: readonly string[];
  readonly observedAt: number;
  /** Counts the requests that were made; 0 before the first. */
  readonly requestRevision: number;
  /** Relays may have seen one of them. */
  readonly publicAttempted?: boolean;
  readonly attempt?: RevocationAttempt;
};

export type RevocationAttempt = {
  readonly revision: number;
  readonly createdAt: number;
  readonly expiration: number;
  readonly confirmed: boolean;
  /** When it goes to the keeper's own home server, and not to relays. */
  readonly private?: PrivateDestination;
  /** The sealed request, so that a second try brings the very same one. */
  readonly wrap?: NostrEvent;
};

export type PrivateDestination = {
  readonly routeId: string;
  readonly eventUrl: string;
  readonly node: string;
  readonly keeper: string;
  /** The event by which the keeper lets a device leave requests there. */
  readonly permissionId: string;
  readonly transmittingDevice: string;
};

export const MOST_OBSERVATIONS = 64;
/** A gift wrap is dated up to two days back. */
const MOST_SECONDS_BACK = 172_800;

const isBoolean = isOneOf(true, false);

const DESTINATION: Shape = {
  routeId: isRouteId,
  eventUrl: (value) => typeof value === 'string',
  node: isHexKey,
  keeper: isHexKey,
  permissionId: isHexKey,
  transmittingDevice: isHexKey,
};
const ATTEMPT: Shape = {
  revision: isPositiveInteger,
  createdAt: isTime,
  expiration: isTime,
  confirmed: isBoolean,
};
const ATTEMPT_OPTIONAL: Shape = {
  private: (value) => hasShape(value, DESTINATION),
  // looked at together with the attempt
  wrap: () => true,
};
const OBSERVATION: Shape = {
  operation: isHexKey,
  sender: isHexKey,
  keeper: isHexKey,
  device: isHexKey,
  sessions: areSortedPlaces,
  boxes: areSortedPlaces,
  observedAt: isTime,
  requestRevision: isTime,
};
const OBSERVATION_OPTIONAL: Shape = {
  publicAttempted: isBoolean,
  attempt: (value) => hasShape(value, ATTEMPT, ATTEMPT_OPTIONAL),
};
const STATE: Shape = {
  checkedAt: isTime,
  observations: listOf(MOST_OBSERVATIONS, (value) => hasShape(value, OBSERVATION, OBSERVATION_OPTIONAL)),
};

export function checkStandaloneRevocationState(value: unknown): asserts value is StandaloneRevocationState {
  if (!isStandaloneState(value)) throw new InvalidVaultError('Invalid standalone revocation state');
}

export function isStandaloneState(value: unknown): value is StandaloneRevocationState {
  if (!hasShape(value, STATE)) return false;
  const { checkedAt, observations } = value as StandaloneRevocationState;
  return (
    areDistinct(observations.map(({ operation }) => operation)) &&
    observations.every((observation) => isConsistent(observation, checkedAt))
  );
}

function isConsistent(observation: RevocationObservation, checkedAt: number): boolean {
  const { operation, sender, keeper, device, observedAt, attempt } = observation;
  return (
    sender !== keeper &&
    operation === standaloneRevocationId(sender, keeper, device) &&
    observedAt <= checkedAt &&
    (attempt === undefined || (attempt.createdAt <= checkedAt && isAttemptOf(observation, attempt)))
  );
}

function isAttemptOf(
  { keeper, observedAt, requestRevision, publicAttempted }: RevocationObservation,
  attempt: RevocationAttempt,
): boolean {
  const { revision, createdAt, expiration, private: destination, wrap } = attempt;
  const isDestination = destination
    ? publicAttempted !== undefined && isDestinationOf(destination, keeper)
    : publicAttempted !== false && wrap === undefined;
  return (
    isDestination &&
    revision === requestRevision &&
    createdAt >= observedAt &&
    expiration === createdAt + REVOCATION_REQUEST_LIFETIME &&
    (wrap === undefined || readRequestWrap(wrap, keeper, createdAt - MOST_SECONDS_BACK, createdAt) !== null)
  );
}

const isDestinationOf = ({ eventUrl, node, keeper }: PrivateDestination, expected: string): boolean =>
  keeper === expected && eventUrl === boxEventsUrl(fromHex(node));
