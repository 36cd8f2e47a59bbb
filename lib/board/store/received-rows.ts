import type { NostrEvent } from '../../nostr/event.ts';
import type { OfBoard, OfEpoch } from './plain.ts';

/** An edit of somebody else that waits. Times are milliseconds. */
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

/** What an edit builds on and is not there yet, and which clocks it writes itself. */
export type MissingClocks = {
  readonly missing?: readonly ClockId[];
  readonly writes?: readonly (readonly [client: number, start: number, end: number])[];
};

export type InboxShare = { readonly participant: string; readonly events: number; readonly bytes: number };

/** A place in the history of a client id. */
export type ClockId = { readonly client: number; readonly clock: number };

/** Of which larger edit an event is a part. */
export type WholePart = {
  readonly stream: string;
  readonly sh: string;
  readonly of: number;
  readonly i: number;
  readonly k: readonly number[];
  readonly partHash: string;
};

/** An edit in several parts, of which some are here. */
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

/** What of a stream a relay has given already. */
export type CursorRow = OfEpoch & {
  readonly stream: string;
  readonly relay: string;
  readonly highWater: number;
  readonly settledIds: readonly string[];
  /** The date of the earliest event that it gave and this device could not keep yet. */
  readonly owedSince?: number;
};

/** How many events of a device were taken in one stretch of time. */
export type ReceiveRateRow = OfBoard & {
  readonly device: string;
  readonly window: number;
  readonly count: number;
  /** In older rows a list. */
  readonly chargedIds: string | readonly string[];
};

/** Part of what another device said it had of the board. */
export type ReceivedNote = {
  /** The hash of its state vector, and the digest of its content. */
  readonly sh: string;
  readonly dg: string;
  readonly i: number;
  readonly of: number;
  /** Of the earliest note of the device in this epoch, and of its latest one. A part can be both. */
  readonly first: boolean;
  readonly latest: boolean;
  /** All parts of the latest one are there. */
  readonly complete: boolean;
};
