import type { NostrEvent } from '../../nostr/event.ts';
import type { OfBoard, OfEpoch } from './plain.ts';

/** An edit of another member that waits for something. Times are milliseconds. */
export type InboxRow = OfEpoch & {
  readonly eventId: string;
  readonly event: NostrEvent;
  readonly participant: string;
  readonly device: string;
  readonly reason: string;
  readonly byteLength: number;
  readonly receivedAt: number;
  readonly relays?: readonly string[];
  readonly whole?: WholePart;
  readonly rateCounted?: boolean;
  readonly retiredOwn?: boolean;
} & MissingClocks;

/** The edits on which a waiting edit builds and which are missing, and the clocks that it writes itself. */
export type MissingClocks = {
  readonly missing?: readonly ClockId[];
  readonly writes?: readonly (readonly [client: number, start: number, end: number])[];
};

export type InboxShare = { readonly participant: string; readonly events: number; readonly bytes: number };

/** A place in the history of a client id. */
export type ClockId = { readonly client: number; readonly clock: number };

/** The larger edit to which an event belongs, and its place there. */
export type WholePart = {
  readonly stream: string;
  readonly sh: string;
  readonly of: number;
  readonly i: number;
  readonly k: readonly number[];
  readonly partHash: string;
};

/** An edit that travels in several parts, of which some have come. */
export type WholeRow = OfEpoch & {
  readonly stream: string;
  readonly device: string;
  readonly sh: string;
  readonly of: number;
  readonly k: readonly number[];
  readonly firstReceivedAt: number;
  readonly partIds: readonly string[];
  readonly status: 'incomplete' | 'waiting' | 'refused';
  readonly reason?: string;
} & MissingClocks;

/** An edit that does not count, at least for now. */
export type JudgedRow = Omit<InboxRow, 'reason'> & {
  readonly reason: 'refused' | 'dead' | 'impossible';
  readonly rejection?: string;
};

/** An edit whose date lies ahead. */
export type FutureRow = OfEpoch & {
  readonly eventId: string;
  readonly event: NostrEvent;
  readonly at: number;
  readonly receivedAt: number;
  readonly relays?: readonly string[];
};

/** An edit that the document could not take. */
export type BlockedRow = OfBoard & { readonly eventId: string; readonly participant: string };

/** What a relay has already given of a stream. */
export type CursorRow = OfEpoch & {
  readonly stream: string;
  readonly relay: string;
  readonly highWater: number;
  readonly settledIds: readonly string[];
  /** The date of the earliest event that the relay gave and this device could not keep yet. */
  readonly owedSince?: number;
};

/** How many events of a device were taken in one stretch of time. */
export type ReceiveRateRow = OfBoard & {
  readonly device: string;
  readonly window: number;
  readonly count: number;
  /** The ids of the counted events. Older rows have a list here. */
  readonly chargedIds: string | readonly string[];
};

/** A part of another device's note on how the board looks there. */
export type ReceivedNote = {
  /** The hash of that device's state vector. `dg` is the digest of its content. */
  readonly sh: string;
  readonly dg: string;
  readonly i: number;
  readonly of: number;
  /** Whether the part belongs to the device's earliest note in this epoch, and to its latest one. Both can be true. */
  readonly first: boolean;
  readonly latest: boolean;
  /** Whether all parts of the latest note have come. */
  readonly complete: boolean;
};
