import type { CreationPhase, EndedBoard, WriterHold } from '../view.ts';
import type { OfBoard, Plain } from './plain.ts';
import type { InboxShare } from './received-rows.ts';
import type { OwnNote, SaidNote } from './sent-rows.ts';

export type BoardRow = OfBoard & {
  /** Seconds, but milliseconds for a board that lies on this device alone. */
  readonly created: number;
  readonly localOnly: boolean;
  /** Of a board that was made on this device. */
  readonly creationPhase?: CreationPhase;
  readonly creator?: string;
  readonly device?: string;
  readonly restored?: boolean;
  /** Of a board that somebody joined on this device. */
  readonly joinPhase?: 'ready';
  readonly joinedPerson?: string;
  readonly joinedDevice?: string;
  readonly joinProof?: { readonly initialWelcomeId: string; readonly [field: string]: Plain };
  readonly receiverAnchor?: ReceiverAnchor;
  readonly senderInstallationId?: string;
  readonly senderLeftLocally?: boolean;
  /** What the person's saved list is to say of the board, and whether it does. */
  readonly stash?: { readonly epoch: number; readonly phase: 'pending' | 'written'; readonly secret: Uint8Array };
  readonly ended?: EndedBoard;
};

/** On what this device's trust in a board rests. */
export type ReceiverAnchor = OfBoard & {
  readonly authority: string;
  readonly created: number;
  readonly firstHeldEpoch: number;
  readonly currentEpoch: number;
  /** Another one whenever the installed epochs have changed. */
  readonly generation: number;
  readonly roomId?: string;
};

/** Where this device stands on a board. Only who holds the fence writes it, and raises the revision each time. */
export type BoardCounters = OfBoard & {
  /** The session that may write. */
  readonly writer: string;
  readonly revision: number;
  readonly nextDocSeq: number;
  /** From it, the device and the board comes the client id under which this device writes. */
  readonly k: number;
  readonly currentEpoch: number;
  readonly writerHold: WriterHold | null;
  /** By epoch, in decimal. */
  readonly countedIdsByEpoch: Readonly<Record<string, readonly number[]>>;
  readonly lastIdByEpoch: Readonly<Record<string, number | null>>;
  readonly receiverGeneration: number;
  readonly repairPending: boolean;
  readonly retiredBelowK?: number;
  /** When this device last signed for the board, in seconds. */
  readonly lastSignedAt?: number;
  /** The latest date under which an edit of this device was sent, in seconds. */
  readonly lastEditAt?: number;
  readonly keeperRekeyHold?: {
    readonly epoch: number;
    readonly intentId: string | null;
    readonly change?: Plain;
    readonly redo?: boolean;
    /** It was prepared before, and the board has changed since. */
    readonly isAgain?: boolean;
    /** The beginnings of those devices' keys that go on into that epoch. Edits of all others wait until the device is there. */
    readonly keep?: readonly string[];
    /** What this device has prepared. It is no news when relays show it. */
    readonly rekeyId?: string;
  } | null;
  readonly epochEntry?: {
    readonly epoch: number;
    readonly recordId: string;
    readonly status: 'pending' | 'gapped' | 'contaminated' | 'skipped';
  } | null;
  readonly closeRequested?: { readonly person: string; readonly at: number; readonly discardUnsent: boolean } | null;
  /** The event that closes the board. */
  readonly closingBoard?: string | null;
  /** This device has yet to say how the board looks here, as it has just come into the epoch. */
  readonly noteDue?: { readonly epoch: number; readonly since: number } | null;
  /** How it looked here when this device said so last: in a note, and with a snapshot. */
  readonly memberNote?: OwnNote;
  readonly snapshotNote?: SaidNote;
  /** The last edit that was there at this time, in milliseconds. Once a day has passed, all up to it are stored as one piece. */
  readonly settled?: { readonly seq: number; readonly at: number };
  /** How often the rows of the document were written anew. */
  readonly documentGeneration?: number;
  /** Which epochs have been read from their beginning since the installed epochs last changed. */
  readonly fullyRead?: { readonly generation: number; readonly epochs: readonly number[] };
  /** Under which client ids something is missing that edits of others build on. */
  readonly missedClients?: readonly number[];
  /** What each person has in `inbox`. */
  readonly inboxShares?: readonly InboxShare[];
};
