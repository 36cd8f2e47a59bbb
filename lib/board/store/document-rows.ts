import type { OfBoard, OfEpoch, Plain } from './plain.ts';

/** An edit in the document. Edits are numbered as they came, and kept as long as `docState` does not hold them. */
export type DocUpdateRow = OfEpoch & {
  readonly seq: number;
  readonly bytes: Uint8Array;
  readonly devicePubkey: string;
} & (
    | {
        readonly origin: 'local';
        readonly k: number;
        readonly clientId: number;
        readonly start: number;
        readonly end: number;
        /** The later counter under which this edit was written anew. */
        readonly foldedInto?: number;
        /** The events in which the edit went out. */
        readonly publications?: readonly EditPublication[];
      }
    | { readonly origin: 'remote'; readonly eventId: string; readonly eventIds: readonly string[] }
  );

/** A batch that was sent to at least one relay, and was signed with this date in seconds. */
export type EditPublication = {
  readonly batchId: string;
  readonly epoch: number;
  readonly eventIds: readonly string[];
  readonly createdAt: number;
};

export type DocStateRow = OfBoard & {
  readonly bytes: Uint8Array;
  /** The number of the last edit from `docUpdates` that the state holds. */
  readonly throughSeq: number;
};

/** The state vector of the document when this device entered an epoch. */
export type EnteredRow = OfEpoch & { readonly sv: Uint8Array };

/** The highest clock of a client id that has been seen in an epoch. */
export type SeenRow = OfEpoch & { readonly clientId: number; readonly hi: number };

export type ClientRow = OfBoard & {
  readonly clientId: number;
  readonly devicePrefix: string;
  readonly madeEpochs: readonly number[];
  readonly postedEpochs: readonly number[];
  /** The device's counter from which the id is derived. */
  readonly k?: number;
};

/** The clock from which on nothing of the client id counts. */
export type VoidedRow = OfBoard & { readonly clientId: number; readonly from: number };

/** The highest clock that this device has written under one of its counters. */
export type HiRow = OfBoard & { readonly k: number; readonly hi: number };

/** An edit of this device that waits for a place in a document that was built anew ("intent:…"), or the document before that ("old"). */
export type ReplayRow = OfBoard & { readonly id: string; readonly [field: string]: Plain };
