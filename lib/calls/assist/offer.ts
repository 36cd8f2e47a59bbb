import { isFiniteNumber, isRecord, isWholeNumber } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { Reachability } from './reachability.ts';

/** How much a device can send, and how much it sends already. In bits per second. */
export type Capacity = {
  readonly uplinkBps: number;
  /** The number of connections with traffic. */
  readonly peers: number;
  readonly perPeerBps: number;
};

/** A device offers in its roster entry to forward the calls of two others that cannot reach each other. */
export type AssistOffer = {
  readonly reachability: Reachability;
  readonly capacity: Capacity;
  /** The number of pairs that it helps now. */
  readonly relaying: number;
  readonly maxRelayed: number;
};

export const MOST_PAIRS = 3;
/** The part of a device's capacity that may be used. */
const HEADROOM = 0.8;
const MOST_SLOTS = 16;
const REACHABILITIES: readonly unknown[] = ['public', 'nat', 'symmetric', 'unknown'] satisfies readonly Reachability[];

export function parseAssistOffer(value: unknown): AssistOffer | null {
  if (!isRecord(value) || !isRecord(value.capacity) || !REACHABILITIES.includes(value.reachability)) return null;
  const { relaying, maxRelayed, reachability } = value;
  const { uplinkBps, peers, perPeerBps } = value.capacity;
  if (!isAmount(uplinkBps) || !isCount(peers) || !isAmount(perPeerBps)) return null;
  if (!isCount(relaying) || !isCount(maxRelayed)) return null;
  return {
    reachability: reachability as Reachability,
    capacity: { uplinkBps, peers, perPeerBps },
    relaying,
    maxRelayed: Math.min(maxRelayed, MOST_PAIRS),
  };
}

const isAmount = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;
const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

const spareBps = ({ uplinkBps, peers, perPeerBps }: Capacity) => Math.max(0, uplinkBps * HEADROOM - peers * perPeerBps);
/** The media of each device are forwarded to the other one. */
const pairBps = ({ perPeerBps }: Capacity) => 2 * perPeerBps;

function freeSlots({ capacity, relaying, maxRelayed }: AssistOffer): number {
  const room = Math.max(0, maxRelayed - relaying);
  const cost = pairBps(capacity);
  return Math.min(room, cost > 0 ? Math.floor(spareBps(capacity) / cost) : room, MOST_SLOTS);
}

/** The two devices in the same order, whichever of them asks. */
const pairKey = (one: string, other: string): string => [one.toLowerCase(), other.toLowerCase()].sort().join(':');

type AssistCandidate = { readonly device: string; readonly offer: unknown };

/**
 * The devices that can help the two, best first. Both compute the same order without a message: each helper draws a random
 * number for the pair, and one more for each further pair that it could help.
 */
export function rankAssistCandidates(
  [one, other]: readonly [string, string],
  candidates: readonly AssistCandidate[],
  exclude: ReadonlySet<string> = new Set(),
): readonly string[] {
  const pair = pairKey(one, other);
  const drawn = candidates.flatMap(({ device: named, offer: said }) => {
    const device = named.toLowerCase();
    const offer = parseAssistOffer(said);
    if (device === '' || pair.split(':').includes(device) || exclude.has(device)) return [];
    if (offer?.reachability !== 'public') return [];
    const lots = Array.from({ length: freeSlots(offer) }, (_, slot) =>
      toHex(sha256(`quendle/v1/assist|${pair}|${device}|${slot}`)).slice(0, 16),
    );
    const best = lots.sort().at(-1);
    return best === undefined ? [] : [{ device, best }];
  });
  return drawn
    .sort((a, b) => (a.best === b.best ? (a.device < b.device ? -1 : 1) : a.best > b.best ? -1 : 1))
    .map(({ device }) => device);
}

export type AssistStatus = {
  /** The engine can forward pictures without decoding them. */
  readonly canRelay: boolean;
  readonly reachability: Reachability;
  readonly capacity: Capacity;
  readonly formFactor?: 'desktop' | 'mobile' | undefined;
  readonly onBattery?: boolean | undefined;
  readonly metered?: boolean | undefined;
};

/** In the order in which people read them. Each of the first three makes help impossible. */
const ASSIST_BLOCKS = [
  'no-relay-support',
  'not-publicly-reachable',
  'no-spare-uplink',
  'mobile',
  'on-battery',
  'metered',
] as const;
export type AssistBlock = (typeof ASSIST_BLOCKS)[number];
const HARD_BLOCKS = ASSIST_BLOCKS.slice(0, 3);

type AssistEligibility = {
  readonly offering: boolean;
  /** There is no reason against it. */
  readonly recommended: boolean;
  readonly blocks: readonly AssistBlock[];
};

export function assistEligibility(status: AssistStatus, wanted: boolean): AssistEligibility {
  const { canRelay, reachability, capacity, formFactor, onBattery, metered } = status;
  const spare = spareBps(capacity);
  const holds: Readonly<Record<AssistBlock, boolean>> = {
    'no-relay-support': !canRelay,
    'not-publicly-reachable': reachability !== 'public',
    'no-spare-uplink': spare <= 0 || spare < pairBps(capacity),
    mobile: formFactor !== 'desktop',
    'on-battery': onBattery === true,
    metered: metered === true,
  };
  const blocks = ASSIST_BLOCKS.filter((block) => holds[block]);
  return {
    blocks,
    offering: wanted && !blocks.some((block) => HARD_BLOCKS.includes(block)),
    recommended: blocks.length === 0,
  };
}

/** The offer for the device's roster entry. Null while it cannot help, or its person does not want to. */
export function buildAssistOffer(status: AssistStatus, relaying: number, wanted: boolean): AssistOffer | null {
  if (!assistEligibility(status, wanted).offering) return null;
  const { reachability, capacity } = status;
  return parseAssistOffer({ reachability, capacity, relaying, maxRelayed: MOST_PAIRS });
}
