import { isHexKeyInAnyCase, isPositiveInteger, isRecord, isWholeNumber } from '../../check.ts';
import { TRACK_ROLES, type TrackRole } from '../../room/wire/roster-entry.ts';
import {
  type RelayTestRequest,
  type RelayTestResult,
  readRelayTestRequest,
  readRelayTestResult,
} from './relay-test.ts';
import { readShareAnnotation, type ShareAnnotation } from './share-annotation.ts';

const SIGNAL_TYPES = [
  'offer',
  'answer',
  'ice',
  'assist',
  'ack',
  'health',
  'sync',
  'annotation',
  'relay-test',
  'relay-test-result',
] as const;

/** A signal from one device of a call to another. Each type has only some of the fields. */
export type CallSignal = {
  readonly type: (typeof SIGNAL_TYPES)[number];
  readonly sdp?: string | undefined;
  /** One ICE candidate, as JSON text. */
  readonly candidate?: string | undefined;
  /** Several candidates that are sent again together. They stand for all numbers from `first` to `seq`. */
  readonly candidates?: readonly string[] | undefined;
  readonly first?: number | undefined;
  readonly seq?: number | undefined;
  /** Everything up to this number has arrived. */
  readonly ack?: number | undefined;
  /** The number of the offer that is answered. */
  readonly re?: number | undefined;
  /** How many connections the pair has tried, including this one. Only devices with call profile 2 send it. */
  readonly gen?: number | undefined;
  /** 16 hex digits: the sender's connection, and the recipient's as far as the sender knows it. */
  readonly conn?: string | undefined;
  readonly peerConn?: string | undefined;
  readonly restart?: true | undefined;
  /** Present in offers: `turn` when the sender uses relays. Other versions have more values. */
  readonly tier?: string | undefined;
  /** Present in an offer that opens a connection. */
  readonly slots?: SlotMap | undefined;
  /** Says which of the recipient's tracks arrive. */
  readonly rx?: HealthReport | undefined;
  /**
   * Asks the recipient to forward the call with this device, which the sender cannot reach. With `accept`, it is the answer. In
   * any other signal it marks a connection for such forwarding.
   */
  readonly assist?: string | undefined;
  readonly accept?: boolean | undefined;
  /** Belongs to the call, not to a connection. */
  readonly annotation?: ShareAnnotation | undefined;
  /** Asks whether a call relay can be reached, or answers that. Belongs to no call. */
  readonly relayTest?: RelayTestRequest | RelayTestResult | undefined;
};

/** The role of each media section. */
export type SlotMap = ReadonlyMap<string, TrackRole>;
export type HealthReport = Readonly<Partial<Record<TrackRole, 'ok' | 'dead'>>>;

export const MOST_CANDIDATES = 64;
const LONGEST_CANDIDATE = 2048;
const LONGEST_MEDIA_ID = 16;
const CONNECTION_ID = /^[0-9a-f]{16}$/i;

const isConnectionId = (value: unknown) => typeof value === 'string' && CONNECTION_ID.test(value);
const isText = (value: unknown, longest = Number.POSITIVE_INFINITY): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longest;
const isRole = (value: unknown) => TRACK_ROLES.some((role) => role === value);

const IS_SOUND: Readonly<Record<Exclude<keyof CallSignal, 'type'>, (value: unknown) => boolean>> = {
  sdp: (value) => isText(value),
  candidate: (value) => isText(value),
  candidates: (value) =>
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= MOST_CANDIDATES &&
    value.every((each) => isText(each, LONGEST_CANDIDATE)),
  first: isPositiveInteger,
  seq: isPositiveInteger,
  ack: (value) => isWholeNumber(value) && value >= 0,
  re: isPositiveInteger,
  gen: isPositiveInteger,
  conn: isConnectionId,
  peerConn: isConnectionId,
  restart: (value) => value === true,
  tier: (value) => isText(value),
  slots(value) {
    if (!isRecord(value)) return false;
    const roles = Object.values(value);
    const areNamed = Object.keys(value).every((mid) => isText(mid, LONGEST_MEDIA_ID));
    return areNamed && roles.length === TRACK_ROLES.length && TRACK_ROLES.every((role) => roles.includes(role));
  },
  rx(value) {
    if (!isRecord(value)) return false;
    const report = Object.entries(value);
    return report.length > 0 && report.every(([role, state]) => isRole(role) && (state === 'ok' || state === 'dead'));
  },
  assist: isHexKeyInAnyCase,
  accept: (value) => typeof value === 'boolean',
  annotation: (value) => readShareAnnotation(value) !== null,
  relayTest: (value) => readRelayTestRequest(value) !== null || readRelayTestResult(value) !== null,
};

/** The fields without which a type is invalid. */
const NEEDED = {
  assist: 'assist',
  sync: 'gen',
  health: 'rx',
  annotation: 'annotation',
  'relay-test': 'relayTest',
  'relay-test-result': 'relayTest',
} as const;

/** Null for malformed signals, and for types that only other versions have. */
export function readCallSignal(value: unknown): CallSignal | null {
  if (!isRecord(value) || !SIGNAL_TYPES.some((type) => type === value.type)) return null;
  const fields = Object.entries(IS_SOUND).filter(([name]) => value[name] !== undefined);
  if (!fields.every(([name, isSound]) => isSound(value[name]))) return null;
  if (Object.entries(NEEDED).some(([type, name]) => value.type === type && !value[name])) return null;

  const signal = Object.fromEntries(fields.map(([name]) => [name, value[name]])) as Omit<CallSignal, 'type'>;
  return {
    ...signal,
    type: value.type as CallSignal['type'],
    ...(signal.conn && { conn: signal.conn.toLowerCase() }),
    ...(signal.peerConn && { peerConn: signal.peerConn.toLowerCase() }),
    ...(signal.assist && { assist: signal.assist.toLowerCase() }),
    ...(signal.slots && { slots: new Map(Object.entries(signal.slots)) as SlotMap }),
    ...(signal.annotation && { annotation: readShareAnnotation(signal.annotation) ?? undefined }),
  };
}

export const writeCallSignal = (signal: CallSignal): Readonly<Record<string, unknown>> => ({
  ...signal,
  ...(signal.slots && { slots: Object.fromEntries(signal.slots) }),
});
