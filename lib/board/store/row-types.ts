import type { NostrEvent } from '../../nostr/event.ts';
import type { CreationPhase, EndedBoard, WriterHold } from '../view.ts';
import type { StoreName } from './schema.ts';

/** What a row can hold. Anything else, such as a `Map`, is refused when it is written. */
export type Plain =
  string | number | boolean | null | undefined | Uint8Array | readonly Plain[] | { readonly [field: string]: Plain };

/** Client ids with a clock each, by rising id. */
export type Clocks = readonly (readonly [client: number, clock: number])[];

type OfBoard = { readonly boardId: string };
type OfEpoch = OfBoard & { readonly epoch: number };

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

/** Whatever else this device keeps for boards. Who writes a row reads it as unknown data. */
export type DeviceRow = { readonly id: string; readonly [field: string]: Plain };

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

export type RecordsRow = OfEpoch & {
  readonly held: readonly HeldRecord[];
  readonly view: RecordsView;
  readonly currentId?: string;
  readonly closingId?: string;
  readonly generation: number;
};

export type HeldRecord = { readonly epoch: number; readonly event: NostrEvent };

/** What an epoch's records say about whose edits count. */
export type RecordsView = {
  readonly firstHeldEpoch: number;
  readonly current?: {
    readonly epoch: number;
    readonly mode: 'link' | 'approve';
    readonly members: readonly string[];
  };
  readonly closing?: ClosingCut;
  readonly priorClosings?: readonly ClosingCut[];
  /** Not stored with it: they come with later epochs. */
  readonly laterClosings?: readonly ClosingCut[];
};

/** How far the edits of an epoch count that has ended. */
export type ClosingCut = {
  readonly epoch: number;
  /** The beginnings of those devices' keys that went on into the next epoch. */
  readonly keep: readonly string[];
  readonly sv: Clocks;
};

export type EpochRow = OfEpoch & {
  readonly keys: { readonly epoch: number; readonly id: string; readonly key: Uint8Array };
  readonly winnerId?: string;
  readonly rekeyCreatedAt?: number;
  readonly generation: number;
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

/** Every event that this device has sent for a board, or is done with. Times are seconds. */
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
        /** It has taken its share of what this device may send. */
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

/** Own edits that wait for a place in a document that was built anew ("intent:…"), and the document before that ("old"). */
export type ReplayRow = OfBoard & { readonly id: string; readonly [field: string]: Plain };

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

/** How far something that this device has signed has come. The events lie in `signed`. */
export type Delivery = {
  /** By relay, the ids of those that it has given back. */
  readonly returnedBy: Readonly<Record<string, readonly string[]>>;
  readonly relayBackoff: readonly RelayPause[];
};

/** What this device has told the others of its board. */
export type SaidNote = {
  readonly epoch: number;
  /** Whole seconds. */
  readonly at: number;
  /** The hash of the state vector. */
  readonly sh: string;
  readonly credentialId: string;
};

export type OwnNote = SaidNote & Delivery & { readonly eventIds: readonly string[] };

/** How far this device has written under one of its counters. */
export type HiRow = OfBoard & { readonly k: number; readonly hi: number };

export type CertificateRow = OfEpoch & { readonly credentialId: string; readonly credential: NostrEvent };

/** What of a stream a relay has given already. */
export type CursorRow = OfEpoch & {
  readonly stream: string;
  readonly relay: string;
  readonly highWater: number;
  readonly settledIds: readonly string[];
  /** The date of the earliest event that it gave and this device could not keep yet. */
  readonly owedSince?: number;
};

export type RelayRow = OfBoard & {
  readonly relay: string;
  readonly receiverEpochs: readonly number[];
  readonly counting: boolean;
  readonly reason: string | null;
  /** Milliseconds. */
  readonly changedAt: number;
  /** Seconds. */
  readonly lastAnsweredAt?: number;
  /** From which own edit to which, as numbered in `docUpdates`, it was silent. */
  readonly missed?: { readonly from: number; readonly through: number };
};

/** An own edit that is still to be sent. */
export type OutboxEntry = OfBoard & {
  /** Comes from the database. */
  readonly id: number;
  readonly docSeq: number;
  readonly bytes: Uint8Array;
  readonly k: number;
  readonly hi: number;
  /** Milliseconds. */
  readonly queuedAt: number;
  readonly hold: 'epoch-record' | 'local-only' | null;
  readonly batchId: string | null;
  /** All who were there have it. It is for those who don't have the key to the epoch in which it was written. */
  readonly resend?: { readonly fromEpoch: number };
};

/** Own edits that travel together, as they were signed for each relay. */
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

export type SignedPart = {
  readonly eventId: string;
  readonly bytes: Uint8Array;
  readonly createdAt: number;
  readonly possiblyPublished: boolean;
  readonly returnedBy: readonly string[];
};

export type RelayPause = { readonly relay: string; readonly delayMs: number; readonly nextAllowedMs: number };

/** One device of one person, as the keeper of a board knows it. */
export type RegistryRow = OfBoard & {
  readonly participant: string;
  readonly device: string;
  readonly prefix: string;
  readonly latestSubKey: string;
  readonly latestSubKeyEpoch: number;
  readonly credentialExpiresAt: number;
  readonly firstSeen: number;
  readonly lastSeen: number;
  readonly firstReceived: number;
  readonly revoked: boolean;
  readonly conflicted: boolean;
  readonly recordedEpoch?: number;
  readonly intentId?: string;
};

/** The keys of a board that was made on this device. */
export type KeeperRow = OfBoard & {
  readonly authoritySecretKey: Uint8Array;
  readonly epochZeroSecret: Uint8Array;
  readonly creation?: {
    readonly phase: CreationPhase;
    readonly invitationLink: string;
    readonly welcomeEvent: NostrEvent;
    readonly recordEvent: NostrEvent;
    readonly savedBoard: Plain;
    /** How far these two and the first edit have come. */
    readonly sent?: Plain;
  };
  readonly recovery?: Plain;
};

/** How many events of a device were taken in one stretch of time. */
export type ReceiveRateRow = OfBoard & {
  readonly device: string;
  readonly window: number;
  readonly count: number;
  readonly chargedIds: readonly string[];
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

/** A snapshot on its way to the relays: of a new board, or of a new epoch. */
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

/** A new key that the keeper of a board prepares. Its own subject says what the other fields hold. */
export type KeeperRekeyRow = OfEpoch & {
  readonly intentId: string;
  readonly phase: 'built' | 'publishing' | 'confirmed' | 'adopted' | 'lost' | 'superseded';
  readonly person: string;
  readonly device: string;
  readonly secret?: Uint8Array;
  readonly rekey: NostrEvent;
  readonly [field: string]: Plain;
};

/** How this device goes into an epoch. */
export type EpochTransitionRow = OfEpoch & {
  readonly fromEpoch: number;
  readonly person: string;
  readonly device: string;
  readonly winner: NostrEvent;
  readonly rekeyCreatedAt: number;
  readonly outcome: 'opened' | 'removed' | 'left-out' | 'closed';
  readonly removed: readonly string[];
  readonly query?: Plain;
  readonly observedAt: number;
  readonly phase: 'followed' | 'frozen' | 'entered' | 'ended';
  readonly secret?: Uint8Array;
  readonly via?: 'device-subkey' | 'person';
  readonly replaced?: readonly string[];
  readonly attribution?: readonly (readonly [devicePrefix: string, people: readonly string[]])[];
  readonly cut?: {
    readonly recordId: string;
    readonly status: string;
    readonly reason?: string;
    readonly reload?: Plain;
  };
  readonly gapChecks?: readonly { readonly at: number; readonly relays: readonly string[] }[];
  readonly gap?: { readonly skipped: readonly number[]; readonly cuts: readonly ClosingCut[] };
  readonly viaLink?: { readonly welcomeId: string };
  readonly closureLoser?: string;
};

type RowTypes = {
  docUpdates: DocUpdateRow;
  docState: DocStateRow;
  device: DeviceRow;
  boards: BoardRow;
  records: RecordsRow;
  epochs: EpochRow;
  entered: EnteredRow;
  seen: SeenRow;
  clients: ClientRow;
  voided: VoidedRow;
  judged: JudgedRow;
  signed: SignedRow;
  replay: ReplayRow;
  counters: BoardCounters;
  hi: HiRow;
  certs: CertificateRow;
  cursors: CursorRow;
  relays: RelayRow;
  outbox: OutboxEntry;
  batches: BatchRow;
  inbox: InboxRow;
  future: FutureRow;
  blocked: BlockedRow;
  registry: RegistryRow;
  keeper: KeeperRow;
  receiverRates: ReceiveRateRow;
  receiverWholes: WholeRow;
  ownedSnapshots: SnapshotRow;
  keeperRekeys: KeeperRekeyRow;
  keeperSnapshots: SnapshotRow & { readonly intentId: string };
  epochTransitions: EpochTransitionRow;
};

export type Row<Store extends StoreName> = RowTypes[Store];
