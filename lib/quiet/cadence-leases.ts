import { isFiniteNumber, isHexKey, isRecord, isWholeNumber } from '../check.ts';
import { parseJson } from '../parse-json.ts';
import type { KeyValueStore } from '../storage/key-value-store.ts';

/** A home node sends wraps instead of this device: for some hours, some of the device's drop keys are reserved for it. */
type CadenceLease = {
  readonly v: 1;
  readonly nodeId: string;
  readonly room: string;
  readonly device: string;
  readonly leaseId: string;
  readonly requestId: string;
  readonly generation: number;
  /** Hours since 1970. The last one is not included. */
  readonly startEpoch: number;
  readonly endEpoch: number;
  /** The last one is not included. */
  readonly counterLo: number;
  readonly counterHi: number;
  readonly requestBody: string;
  readonly updatedAt: number;
  readonly ownership: (typeof OWNERSHIPS)[number];
};

const OWNERSHIPS = ['client-excluded', 'box-owned', 'ended'] as const;

/** The beginning of the record's name, before the room, the device and the lease's own id. */
const LEASE = 'quendle.cadence-lease.v1.';
const DAMAGED = 'cadence lease state is damaged; refusing to reuse possibly delegated keys';

const WHOLE_NUMBERS = ['generation', 'startEpoch', 'endEpoch', 'counterLo', 'counterHi'];
const isText = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);

const isCadenceLease = (value: unknown): value is CadenceLease =>
  isRecord(value) &&
  value.v === 1 &&
  isText(value.nodeId, /^[a-z2-7]{52}$/) &&
  isHexKey(value.room) &&
  isHexKey(value.device) &&
  isText(value.leaseId, /^[0-9a-f]{32}$/) &&
  isText(value.requestId, /^[0-9a-f]{32}$/) &&
  WHOLE_NUMBERS.every((field) => isWholeNumber(value[field])) &&
  typeof value.requestBody === 'string' &&
  isFiniteNumber(value.updatedAt) &&
  OWNERSHIPS.some((ownership) => ownership === value.ownership);

/** Throws when a lease cannot be read, because the node may then use any key. */
function readCadenceLeases(store: Pick<KeyValueStore, 'get' | 'keys'>, room: string, device: string): CadenceLease[] {
  const names = store.keys().filter((name) => name.startsWith(`${LEASE}${room}.${device}`));
  const leases = names.map((name) => {
    const lease = parseJson(store.get(name) ?? '');
    if (!isCadenceLease(lease)) throw new Error(DAMAGED);
    return lease;
  });
  return leases.filter((lease) => lease.room === room && lease.device === device);
}

/** The counters that this device must not use in that hour, in rising order. */
export function reservedCadenceCounters(
  store: Pick<KeyValueStore, 'get' | 'keys'>,
  room: string,
  device: string,
  hour: number,
): readonly number[] {
  const counters = readCadenceLeases(store, room, device)
    .filter(({ ownership, startEpoch, endEpoch }) => ownership !== 'ended' && hour >= startEpoch && hour < endEpoch)
    .flatMap(({ counterLo, counterHi }) =>
      Array.from({ length: Math.max(0, counterHi - counterLo) }, (_, index) => counterLo + index),
    );
  return [...new Set(counters)].sort((a, b) => a - b);
}
