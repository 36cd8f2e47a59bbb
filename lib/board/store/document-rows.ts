import type { OfBoard, OfEpoch, Plain } from './plain.ts';

/** Edits in the order in which they came into the document, as long as `docState` does not hold them. */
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
        /** The counter under which this edit was written anew. */
        readonly foldedInto?: number;
        /** The events in which it went out. */
        readonly publications?: readonly EditPublication[];
      }
    | { readonly origin: 'remote'; readonly eventId: string; readonly eventIds: readonly string[] }
  );

/** Sent at least to one relay, and signed with this date in seconds. */
export type EditPublication = {
  readonly batchId: string;
  readonly epoch: number;
  readonly eventIds: readonly string[];
  readonly createdAt: number;
};

export type DocStateRow = OfBoard & {
  readonly bytes: Uint8Array;
  /** The last of `docUpdates` that is in it. */
  readonly throughSeq: number;
};

/** What the document held when this device went into an epoch. */
export type EnteredRow = OfEpoch & { readonly sv: Uint8Array };

/** How far a client id has come in an epoch. */
export type SeenRow = OfEpoch & { readonly clientId: number; readonly hi: number };

export type ClientRow = OfBoard & {
  readonly clientId: number;
  readonly devicePrefix: string;
  readonly madeEpochs: readonly number[];
  readonly postedEpochs: readonly number[];
  /** The counter of the device from which the id comes. */
  readonly k?: number;
};

/** From this clock on, nothing of the client id counts. */
export type VoidedRow = OfBoard & { readonly clientId: number; readonly from: number };

/** How far this device has written under one of its counters. */
export type HiRow = OfBoard & { readonly k: number; readonly hi: number };

/** Own edits that wait for a place in a document that was built anew ("intent:…"), and the document before that ("old"). */
export type ReplayRow = OfBoard & { readonly id: string; readonly [field: string]: Plain };
