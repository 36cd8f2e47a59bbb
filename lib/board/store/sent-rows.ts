import type { NostrEvent } from '../../nostr/event.ts';
import type { OfBoard, OfEpoch, Plain } from './plain.ts';
import type { JudgedRow, ReceivedNote } from './received-rows.ts';

/** An event that this device has sent for a board, or has dealt with. Times are seconds. */
export type SignedRow = OfEpoch & {
  readonly eventId: string;
  readonly createdAt: number;
  readonly judgement?: JudgedRow['reason'];
  readonly judgedBelowK?: number;
} & (
    | {
        readonly origin: 'local';
        /** The event as JSON, exactly as it was sent. */
        readonly bytes: Uint8Array;
        readonly devicePubkey: string;
        readonly possiblyPublished: boolean;
        readonly returnedBy: readonly string[];
        /** Whether the event has taken its share of what this device may send. */
        readonly sendBudgetReserved?: boolean;
        readonly snapshotKind?: 'snapshot' | 'note';
        readonly memberNote?: true;
      }
    | {
        readonly origin: 'remote';
        readonly event: NostrEvent;
        readonly participant: string;
        readonly device: string;
        readonly status: 'applied' | 'covered' | 'refused' | 'blocked' | 'rate-dropped' | 'reoffer' | 'note';
        readonly note?: ReceivedNote;
        readonly relays: readonly string[];
        readonly receivedAt: number;
        readonly ownRecovery?: boolean;
        readonly reofferedFor?: Plain;
      }
  );

export type SignedPart = {
  readonly eventId: string;
  readonly bytes: Uint8Array;
  readonly createdAt: number;
  readonly possiblyPublished: boolean;
  readonly returnedBy: readonly string[];
};

/** An edit of this device that is still to be sent. */
export type OutboxEntry = OfBoard & {
  /** The id that the database has given to the entry. */
  readonly id: number;
  readonly docSeq: number;
  readonly bytes: Uint8Array;
  readonly k: number;
  readonly hi: number;
  /** When the edit was made, in milliseconds. */
  readonly queuedAt: number;
  readonly hold: 'epoch-record' | 'local-only' | null;
  readonly batchId: string | null;
  /** Set for an edit that all members of an earlier epoch have: it goes out once more for those who don't have the key of that epoch. */
  readonly resend?: { readonly fromEpoch: number };
};

/** Edits of this device that travel together, as they were signed for each relay. */
export type BatchRow = OfEpoch & {
  readonly batchId: string;
  readonly entryIds: readonly number[];
  readonly mergedBytes: Uint8Array;
  readonly k: readonly number[];
  readonly variants: Readonly<Record<string, readonly (readonly SignedPart[])[]>>;
  readonly senderBinding?: {
    readonly installationId: string;
    readonly person: string;
    readonly device: string;
    readonly recordId: string;
    readonly generation: number;
    readonly signedAt: number;
  };
  readonly relayBackoff?: readonly RelayPause[];
  readonly refusedBy?: readonly string[];
  readonly attemptedVariantByRelay?: Readonly<Record<string, number>>;
  readonly resignCountByRelay?: Readonly<Record<string, number>>;
  readonly closed?: { readonly at: number; readonly intoEpoch: number; readonly reload?: Plain };
};

export type RelayRow = OfBoard & {
  readonly relay: string;
  readonly receiverEpochs: readonly number[];
  readonly counting: boolean;
  readonly reason: string | null;
  /** When the standing of the relay last changed, in milliseconds. */
  readonly changedAt: number;
  /** When the relay last answered, in seconds. */
  readonly lastAnsweredAt?: number;
  /** The first and the last edit of this device that the relay missed while it was silent, as numbered in `docUpdates`. */
  readonly missed?: { readonly from: number; readonly through: number };
};

export type RelayPause = { readonly relay: string; readonly delayMs: number; readonly nextAllowedMs: number };

/** How far an event that this device has signed has come. The events themselves lie in `signed`. */
export type Delivery = {
  /** The ids of the events that each relay has given back. */
  readonly returnedBy: Readonly<Record<string, readonly string[]>>;
  readonly relayBackoff: readonly RelayPause[];
};

/** How this device's board looked when it told the others. */
export type SaidNote = {
  readonly epoch: number;
  /** When the note was signed, in whole seconds. */
  readonly at: number;
  /** The hash of the state vector. */
  readonly sh: string;
  readonly credentialId: string;
};

export type OwnNote = SaidNote & Delivery & { readonly eventIds: readonly string[] };

/** A snapshot of a new board or a new epoch, on its way to the relays. */
export type SnapshotRow = OfEpoch & {
  readonly person: string;
  readonly device: string;
  readonly sourceRevision: number;
  readonly policyGeneration: number;
  readonly state: Uint8Array;
  readonly stateVector: Uint8Array;
  readonly svh: string;
  readonly dg: string;
  readonly stateHash: string;
  readonly capturedAt: number;
  readonly signingAt: number;
  readonly servers: readonly string[];
  readonly relays: readonly string[];
  readonly mode: 'inline' | 'blossom';
  readonly blob?: {
    readonly envelope: Uint8Array;
    readonly h: string;
    readonly n: number;
    readonly returnedBy: readonly string[];
  };
  readonly snapshotParts: readonly (SignedPart & { readonly snapshotBudgetReserved?: boolean })[];
  readonly noteParts: readonly SignedPart[];
  readonly relayBackoff: readonly RelayPause[];
  readonly phase: 'captured' | 'signed' | 'snapshot-returned-note-pending' | 'note-returned';
};
