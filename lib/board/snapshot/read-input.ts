import { isHexKey, isPositiveInteger, isWholeNumber } from '../../check.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import { type BoardAnchor, checkBoardAnchor } from '../record/anchor.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';

/** The request to read the newest snapshot of the anchor's current epoch. A worker gets a copy of it. */
export type SnapshotReadInput = {
  readonly anchor: BoardAnchor;
  /** The keeper. Only snapshots by the keeper and by `person` count. */
  readonly keeper: string;
  readonly person: string;
  /** The board's relays, in the one text that records have for each. */
  readonly relays: readonly string[];
  /** The relays that have to answer. */
  readonly counting: readonly string[];
  /** File servers to ask after those that the snapshot names. */
  readonly servers: readonly string[];
  /** The cuts of earlier epochs. A snapshot may go no further than these. */
  readonly frozenCuts: readonly EpochCut[];
  /** A cut that the snapshot has to reach, and may not pass. */
  readonly repairCut?: EpochCut | undefined;
  /** Whole seconds. */
  readonly now: number;
  /** Lower limits than the usual ones. They cannot be raised. */
  readonly bounds?: Partial<SnapshotReadBounds>;
};

/** How far the edits of an ended epoch count. */
export type EpochCut = { readonly epoch: number; readonly sv: StateVector };

export type SnapshotReadBounds = Readonly<Record<keyof typeof SNAPSHOT_READ_BOUNDS, number>>;

export const SNAPSHOT_READ_BOUNDS = {
  /** The number of events that a relay is asked for at once. */
  page: 400,
  rounds: 64,
  trustedParts: 2048,
  /** The most characters of sealed content in trusted events. */
  trustedBytes: 25_165_824,
  authentications: 2048,
};

const MOST_RELAYS = 16;

/** Gives the input with its relays in the one text that records have. Throws for input with which nothing can be read. */
export function checkSnapshotReaderInput(input: SnapshotReadInput): SnapshotReadInput {
  const { anchor, keeper, person, frozenCuts, repairCut, now } = input;
  must(isCount(now) && isHexKey(keeper) && isHexKey(person), 'context');
  const checked = checkBoardAnchor(anchor);
  if (!checked.ok) return refuse(checked.reason);

  const relays = canonicalRelays(input.relays);
  const counting = canonicalRelays(input.counting);
  const areAsked = counting.every((relay) => relays.includes(relay));
  must(relays.length >= 1 && relays.length <= MOST_RELAYS && areAsked, 'relays');

  const cuts = repairCut ? [...frozenCuts, repairCut] : frozenCuts;
  const areEarlier = cuts.every(({ epoch }) => isCount(epoch) && epoch < anchor.currentEpoch);
  must(areEarlier, 'a cut is not of an earlier epoch');
  const areClocks = cuts.every(({ sv }) => [...sv].flat().every(isCount));
  must(areClocks, 'a cut vector is malformed');
  return { ...input, relays, counting };
}

export function effectiveBounds(lowered: Partial<SnapshotReadBounds> = {}): SnapshotReadBounds {
  const bounds = { ...SNAPSHOT_READ_BOUNDS };
  for (const name of Object.keys(bounds) as (keyof SnapshotReadBounds)[]) {
    const bound = lowered[name];
    if (isPositiveInteger(bound)) bounds[name] = Math.min(bound, bounds[name]);
  }
  return bounds;
}

function canonicalRelays(list: readonly string[]): readonly string[] {
  const relays = list.map((address) => canonicalEndpoint(address, 'relay') ?? refuse('relays'));
  must(new Set(relays).size === relays.length, 'relays');
  return relays;
}

const isCount = (value: unknown) => isWholeNumber(value) && value >= 0;

function must(holds: boolean, what: string): void {
  if (!holds) refuse(what);
}

function refuse(what: string): never {
  throw new Error(`Invalid snapshot reader input: ${what}`);
}
