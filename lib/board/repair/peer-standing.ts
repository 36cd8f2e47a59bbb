import type { StateVector } from '../encoding/state-vector.ts';
import type { Clocks } from '../store/plain.ts';

/** What a device had of the board when it said so last. */
export type PeerNote = {
  readonly person: string;
  readonly device: string;
  /** Whole seconds, by its clock. */
  readonly at: number;
  readonly sv: StateVector;
  readonly dg: string;
};

/**
 * The differences between another device's board and this one. Edits that are on their way make a difference for a moment, so one counts
 * only once it lasts.
 */
export type PeerStanding = {
  readonly device: string;
  /** What it has and this device has not. */
  readonly more?: Difference | undefined;
  /** What this device has and it has not. */
  readonly less?: Difference | undefined;
};

export type Difference = { readonly since: number; readonly clocks: Clocks };

/** This device's own board. */
export type OwnBoard = {
  /** The state vector of the edits that others may have, without those that are still to be sent. */
  readonly shared: StateVector;
  readonly all: StateVector;
  readonly digest: () => string;
};

/** Why this device reads the board anew, or builds it anew. */
export type LagReason = 'ahead' | 'behind' | 'digest' | 'dependencies';

const LASTING_SECONDS = 600;
/** An older note says little of a device. */
const NOTE_SECONDS = 3600;

export function followPeer(
  known: PeerStanding | undefined,
  note: Pick<PeerNote, 'device' | 'sv'>,
  { shared, all }: OwnBoard,
  now: number,
): PeerStanding {
  const has = (vector: StateVector, clocks: Clocks) =>
    clocks.every(([client, clock]) => clockOf(vector, client) >= clock);
  const follow = (before: Difference | undefined, there: StateVector, here: StateVector): Difference | undefined => {
    if (before && !has(here, before.clocks)) return before;
    const clocks = [...there].filter(([client, clock]) => clock > clockOf(here, client));
    return clocks.length > 0 ? { since: now, clocks } : undefined;
  };
  return { device: note.device, more: follow(known?.more, note.sv, all), less: follow(known?.less, shared, note.sv) };
}

/** Whether the device shows for long what this one can't find. Any member may say so: it leads to reading, and to no more. */
export const isMissingHere = ({ more }: PeerStanding, now: number): boolean =>
  more !== undefined && now - more.since >= LASTING_SECONDS;

/** Whether the device said twice, ten minutes apart, that it lacks the same. */
export const isMissingThere = ({ less }: PeerStanding, { at }: Pick<PeerNote, 'at'>): boolean =>
  less !== undefined && at - less.since >= LASTING_SECONDS;

/** For the keeper's devices and the person's other ones, whose word is enough to build the board anew. */
export function lagBehind(standing: PeerStanding, note: PeerNote, board: OwnBoard, now: number): LagReason | null {
  if (now - note.at >= NOTE_SECONDS) return null;
  if (isMissingHere(standing, now)) return 'ahead';
  const isEqual =
    note.sv.size === board.all.size && [...note.sv].every(([client, clock]) => clockOf(board.all, client) === clock);
  if (isEqual) return note.dg === board.digest() ? null : 'digest';
  return isMissingThere(standing, note) ? 'behind' : null;
}

const clockOf = (vector: StateVector, client: number): number => vector.get(client) ?? 0;
