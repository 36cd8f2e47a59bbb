import type { CreationPhase, EndedBoard, WriterHold } from '../view.ts';
import type { OfBoard, Plain } from './plain.ts';
import type { InboxShare } from './received-rows.ts';
import type { OwnNote, SaidNote } from './sent-rows.ts';

export type BoardRow = OfBoard & {
  /** When the board was made: in seconds, or in milliseconds while only this device has it. */
  readonly created: number;
  readonly localOnly: boolean;
  /** How far sharing has come. This field and the next three stand only with a board that was made on this device. */
  readonly creationPhase?: CreationPhase;
  readonly creator?: string;
  readonly device?: string;
  readonly restored?: boolean;
  /** Set for a board that its person has joined on this device, like the next three fields. */
  readonly joinPhase?: 'ready';
  readonly joinedPerson?: string;
  readonly joinedDevice?: string;
  readonly joinProof?: { readonly initialWelcomeId: string; readonly [field: string]: Plain };
  readonly receiverAnchor?: ReceiverAnchor;
  readonly senderInstallationId?: string;
  readonly senderLeftLocally?: boolean;
  /** The entry that the person's saved list should have for this board, and whether it has been written there. */
  readonly stash?: { readonly epoch: number; readonly phase: 'pending' | 'written'; readonly secret: Uint8Array };
  readonly ended?: EndedBoard;
};

/** The basis of this device's trust in a board. */
export type ReceiverAnchor = OfBoard & {
  readonly authority: string;
  readonly created: number;
  readonly firstHeldEpoch: number;
  readonly currentEpoch: number;
  /** A number that changes whenever the installed epochs have changed. */
  readonly generation: number;
  readonly roomId?: string;
};

/** Where this device stands on a board. Only the session that holds the fence writes this row, and raises its revision each time. */
export type BoardCounters = OfBoard & {
  /** The id of the session that may write. */
  readonly writer: string;
  readonly revision: number;
  readonly nextDocSeq: number;
  /** The counter from which, together with the device and the board, the client id comes under which this device writes. */
  readonly k: number;
  readonly currentEpoch: number;
  readonly writerHold: WriterHold | null;
  /** The counters that this device has used, by epoch in decimal. */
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
    /** Whether the key was prepared before, and the board has changed since. */
    readonly isAgain?: boolean;
    /** The beginnings of the keys of all devices that go on into that epoch. Edits of other devices wait until this device is there. */
    readonly keep?: readonly string[];
    /** The rekey that this device has prepared: it is no news when relays show it. */
    readonly rekeyId?: string;
  } | null;
  readonly epochEntry?: {
    readonly epoch: number;
    readonly recordId: string;
    readonly status: 'pending' | 'gapped' | 'contaminated' | 'skipped';
  } | null;
  readonly closeRequested?: { readonly person: string; readonly at: number; readonly discardUnsent: boolean } | null;
  /** The id of the event that closes the board. */
  readonly closingBoard?: string | null;
  /** Set when this device has just come into the epoch, and has still to tell the others how the board looks here. */
  readonly noteDue?: { readonly epoch: number; readonly since: number } | null;
  /** How the board looked when this device last told the others: in a note, and with a snapshot. */
  readonly memberNote?: OwnNote;
  readonly snapshotNote?: SaidNote;
  /** The last edit that was there at this time, in milliseconds. After a day, all edits up to it are stored as one piece. */
  readonly settled?: { readonly seq: number; readonly at: number };
  /** How often the rows of the document were written anew. */
  readonly documentGeneration?: number;
  /** Which epochs have been read from their beginning since the installed epochs last changed. */
  readonly fullyRead?: { readonly generation: number; readonly epochs: readonly number[] };
  /** The client ids of missing edits on which edits of other members build. */
  readonly missedClients?: readonly number[];
  /** How much each person has in `inbox`. */
  readonly inboxShares?: readonly InboxShare[];
};
