import type { AdminInvitationContext } from '../formats/invitation-context.ts';
import type { PersonCredential } from '../formats/person-credential.ts';

/**
 * What this program needs of an engine for private groups. The engine is a module of its own, which only some builds have: callers get it
 * handed in.
 *
 * Keys, digests and identifiers are 32 bytes. Numbers that count changes are `bigint`, since they have 64 bits.
 */
export type QmlsEngine = {
  /** `staged` is the list that was last sent to the witness, as long as its answer has not come. */
  openCoordinator(
    state: Uint8Array,
    active: readonly CustodyObject[],
    staged: readonly CustodyObject[] | null,
  ): Coordinator;
  /** Makes the first state of an installation, which holds nothing yet. Its witness learns the digest of that state. */
  coordinatorGenesis(genesis: Genesis): { readonly state: Uint8Array; readonly digest: Uint8Array };
  coordinatorObjectHash(sealed: Uint8Array): Uint8Array;
};

export type Genesis = {
  readonly subject: Uint8Array;
  readonly installation: Uint8Array;
  /** The Ed25519 key under which the witness signs. */
  readonly witness: Uint8Array;
};

/** One sealed object of a persona, as its witness vouches for it: by name and hash alone. */
export type CustodyObject =
  | { readonly type: 'vault'; readonly record: Uint8Array; readonly sealedHash: Uint8Array }
  | {
      readonly type: 'session';
      readonly session: Uint8Array;
      readonly generation: bigint;
      readonly snapshotHash: Uint8Array;
    };

export type SessionMark = { readonly session: Uint8Array; readonly generation: bigint };

export type WitnessAnswer =
  { readonly type: 'receipt'; readonly receipt: Uint8Array } | { readonly type: 'refused' | 'unavailable' };

/** What the installation does after an answer of the witness. */
export type Decision =
  { readonly type: 'active' | 'resend' | 'promote' | 'wait' } | { readonly type: 'fenced'; readonly reason: string };

/** Decides whether what this installation holds is the newest. Its `state` has to be stored after every answer. */
export interface Coordinator {
  readonly state: Uint8Array;
  /** Why this installation may never be used again. */
  readonly fenced: string | null;
  /** Whether the installation was given up, and its witness may not have retired it yet. */
  readonly retiring: boolean;
  /** Whether the last answer was a refusal: the witness does not know this subject or writer. */
  readonly refused: boolean;

  /** Requests to the witness have 1 to 256 bytes. */
  read(): Uint8Array;
  onRead(answer: WitnessAnswer): Decision;
  /** The request to send as an advance, once a decision said "resend". */
  resend(): Uint8Array;
  onAdvance(answer: WitnessAnswer): Decision;

  /** Throws an `EngineError`: "Unchanged" or "SequenceExhausted". */
  stage(objects: readonly CustodyObject[]): Staged;
  /** What holds from now on. To be called only once a decision said "promote". */
  promote(): Promotion;
  sessionMarks(): readonly SessionMark[];

  /** Gives up this installation, whatever it held. */
  installationReplaced(): void;
  /** A question to the witness whether it has retired an installation that was given up. Null when that is known. */
  retiringRead(): Uint8Array | null;
  onRetiringRead(answer: WitnessAnswer): void;
}

/** A request to the witness. The caller stores the state before asking for the request: what was sent must never be unknown here. */
export type Staged = { readonly state: Uint8Array; staged(): Uint8Array };

/** What the witness has confirmed. The caller stores the state before anything acts on the marks. */
type Promotion = { readonly state: Uint8Array; promoted(): readonly SessionMark[] };

export type EngineErrorCode = 'CoordinatorMalformed' | 'Unchanged' | 'SequenceExhausted' | GroupErrorCode;

export type GroupErrorCode =
  | 'SnapshotMalformed'
  | 'InvitationMalformed'
  | 'ResponseMalformed'
  /** The invitation already has another answer. */
  | 'ResponseDiffers'
  | 'CapabilitiesMalformed'
  | 'ReceiptInvalid'
  | 'NotActive'
  | 'NotAllowed'
  /** The last change of this device is not decided yet. */
  | 'CommitPending'
  | 'UnknownRecord'
  | 'TooLarge';

/** An error of the engine. It comes from another module, so callers tell it apart by `code`, never by its class. */
export type EngineError = Error & { readonly kind: 'engine'; readonly code: EngineErrorCode };

/**
 * The engine's second half: groups. Identifiers are 64 hex digits, times whole seconds. A caller may wipe what it handed in as soon as a
 * call has ended, and owns what it gets.
 */
export type GroupEngine = {
  /** Opens a stored session. Throws an `EngineError` for a snapshot that the engine did not make. */
  openAdminInvitationSession(
    id: string,
    snapshot: Uint8Array,
    generation: bigint,
    restart: RestartClass,
  ): Promise<MlsSession>;
  prepareCreateAdminInvitationProfile(
    now: number,
    binding: BindingTerms,
    installation: string,
  ): Promise<CreatePreparation>;
  /** Begins to accept an invitation. Throws an `EngineError` unless it is for this device, from that inviter, and still good. */
  prepareAdminInvitationCapability(
    platform: Platform,
    now: number,
    binding: BindingTerms,
    invitation: Uint8Array,
    inviter: string,
  ): Promise<JoinPreparation>;
  /** Reads an invitation. Throws an `EngineError` unless the inviter named there has signed it. */
  inspectAdminInvitation(now: number, invitation: Uint8Array): InspectedInvitation;
  /** Prepares the inviter's device to open the guest's answer. */
  prepareAdminInvitationIntroduction(platform: Platform, now: number, invitation: Uint8Array): IntroductionPreparation;
  /** Reads a home server's answer about what it can do, and gives its installation. */
  parseCapabilities(body: Uint8Array): string;
};

/** The device that acts. */
export type Platform = {
  readonly device: string;
  /** The public key by which the device agrees on keys with others. */
  readonly rendezvousKey: string;
};

/** The terms of the device's next leaf binding. */
export type BindingTerms = {
  readonly credential: PersonCredential;
  readonly device: string;
  readonly homeBox: string;
  readonly expiresAt: number;
};

/** Where a snapshot was found. Only one that never left its place may go on: a copy would use keys a second time. */
export type RestartClass = 'TrustedLocalRestart' | 'DetectedImport' | 'DetectedClone' | 'DetectedStateLoss';

/** A request that the device signs. `operation` names what the engine is doing. */
export type SignRequest = {
  readonly operation: string;
  readonly body: Uint8Array;
  readonly digest: string;
  readonly expiresAt: number;
};

/** A request for the secret of 32 bytes that this device has in common with another device's rendezvous key. */
export type KeyAgreementRequest = { readonly operation: string; readonly peer: string; readonly expiresAt: number };

interface CreatePreparation {
  readonly signRequest: SignRequest;
  complete(signature: string): Promise<NewSession>;
  free(): void;
}

interface JoinPreparation {
  readonly signRequest: SignRequest;
  readonly ecdhRequest: KeyAgreementRequest;
  complete(signature: string, secret: Uint8Array): Promise<NewSession>;
  free(): void;
}

export type NewSession = { readonly session: MlsSession; readonly step: Step };

export interface IntroductionPreparation {
  readonly ecdhRequest: KeyAgreementRequest;
  /** Opens the guest's answer. Throws an `EngineError` unless it comes from the guest of this invitation. */
  openCapability(secret: Uint8Array, response: Uint8Array): Promise<Capability>;
}

export type InspectedInvitation = { readonly contextBytes: Uint8Array; readonly context: AdminInvitationContext };

/** A guest's keys and route, with which their device can be added to one group. */
export type Capability = { readonly info: CapabilityInfo; readonly keyPackage: Uint8Array };

type CapabilityInfo = {
  readonly identity: string;
  readonly device: string;
  readonly credentialId: string;
  readonly bindingExpiresAt: number;
  readonly credentialExpiresAt: number;
  readonly route: PackageRoute;
};

/** How the Welcome reaches a newcomer. */
export type PackageRoute = {
  readonly packageId: string;
  readonly welcomeMailbox: string;
  readonly homeBox: string;
  readonly leafId: string;
  readonly expiresAt: number;
};

/**
 * One group, as one device has it. A call that changes the group gives a snapshot of the next generation, which holds all that goes out
 * because of the call: the caller has to store it before anything is sent. Changes of membership wait beside the old state until the home
 * server has said which came first.
 */
export interface MlsSession {
  readonly id: string;
  readonly generation: bigint;
  /** The newest generation that the witness has confirmed. */
  readonly ackedGeneration: bigint;
  readonly profile: 'InvitationAdmins2';
  readonly groupId: string;
  /** The installation of the home server. Null before this device has joined. */
  readonly installation: string | null;
  /** The key of the home server. Zeros before this device has joined. */
  readonly homeBox: string;
  readonly phase: Phase;
  /** Null when this device is in no group. */
  readonly epoch: bigint | null;
  readonly ownLeafId: string;
  readonly members: readonly GroupMember[];
  /** The mailboxes and slots to read, in this order. */
  readonly watchList: readonly WatchEntry[];
  /** The records to send, in this order, and no more than a round could take. */
  readonly outbox: readonly OutboxRecord[];
  /** Whether this device's binding has run out: other members would take no change from it. */
  updateRequired(now: number): boolean;
  getCurrentAdminRolesV1(): AdminRoles;
  /** Also known where the group can't go on. */
  readonly hasOtherAdmin: boolean;
  /** Null as long as all others seem to be in one group with this device. */
  readonly possibleSplit: PossibleSplit | null;

  send(body: Uint8Array): Promise<Step>;
  process(now: number, delivery: Delivery): Promise<ProcessStep>;
  add(now: number, capabilities: readonly Capability[]): Promise<Step>;
  remove(now: number, leafId: string): Promise<Step>;
  /** Changes the admins. Counts only while the admins are still those of `commitment`. */
  setAdminRolesV1(now: number, commitment: string, adminLeafIds: readonly string[]): Promise<Step>;
  prepareUpdate(now: number, binding: BindingTerms): SignRequest;
  completeUpdate(now: number, request: SignRequest, signature: string): Promise<Step>;

  /** Begins an invitation for a guest. The rendezvous key is that of this device. */
  prepareAdminInvitation(
    now: number,
    rendezvousKey: string,
    guest: Guest,
  ): SignRequest & { readonly context: AdminInvitationContext };
  completeAdminInvitation(now: number, request: SignRequest, signature: string): Promise<Step>;
  /** An invitation that this device has issued. Null when it has run out. */
  issuedInvitation(invitationId: string): Uint8Array | null;
  /** The answer that this guest sends to the inviter. */
  invitationResponse(): Uint8Array;
  /** Notes a guest's answer. An invitation takes one answer; the same once more changes nothing. */
  recordInvitationResponse(now: number, invitationId: string, response: Uint8Array): Promise<Step>;

  tick(now: number): Promise<Step>;
  observeInstallation(installation: string): Promise<Step>;
  outboundDelivered(recordIds: readonly string[]): Promise<Step>;
  /**
   * Takes in the receipt that the home server signed when the commit came. The commit is decided only by `process`, with the envelope that
   * came first.
   */
  depositResult(receipt: Uint8Array): Promise<Step>;
  /** Takes in what the home server says of a slot. "Expired": it knows which commit came first, and no longer has it. */
  slotStatus(now: number, attempt: number, status: 'Void' | 'Expired', receipt: Uint8Array): Promise<Step>;
  /** Notes that a mailbox was read and held nothing. */
  mailboxDrained(now: number, mailbox: string): Promise<Step>;

  commitAck(generation: bigint): void;
  free(): void;
}

export type Phase =
  | { readonly type: 'PendingJoin' | 'Active' | 'Removed' }
  | {
      readonly type: 'NeedsRecovery';
      /** Why the group can't go on. "Gap": the home server no longer has a change that this device has missed. */
      readonly reason: 'Gap' | 'Installation' | Exclude<RestartClass, 'TrustedLocalRestart'>;
    };

export type GroupMember = {
  readonly leafId: string;
  readonly identity: string;
  readonly device: string;
  readonly homeBox: string;
  readonly bindingExpiresAt: number;
  readonly own: boolean;
  /** Whether this member's Welcome still waits here. */
  readonly pending: boolean;
};

/** Some members may have followed a change that this device has not. They and this device would never hear each other again. */
export type PossibleSplit = {
  /** The leaf of that change's author. */
  readonly by: string;
  /** The leaves of all members whom this device has not heard since. */
  readonly unheard: readonly string[];
};

export type AdminRoles = {
  readonly version: 1;
  readonly profile: 'InvitationAdmins2';
  readonly policy: 'designated-leaf-admins/1';
  readonly epoch: bigint;
  readonly adminSetCommitment: string;
  readonly adminLeafIds: readonly string[];
  readonly ownLeafId: string;
  readonly ownIsAdmin: boolean;
};

export type WatchEntry = { readonly mailbox: string; readonly homeBox: string } & (
  | { readonly kind: 'Welcome' | 'Leaf' }
  /** The mailbox of an old epoch. Until the time in `holdsUntil`, no change may take it away while texts still wait there. */
  | { readonly kind: 'RetainedLeaf'; readonly holdsUntil: number | null }
  | { readonly kind: 'CommitSlot'; readonly attempt: number }
  /** The slot of an epoch that this device has left. Members who have stayed there go on in it. */
  | { readonly kind: 'LeftSlot'; readonly attempt: number }
);

export type OutboxRecord = {
  readonly recordId: string;
  readonly mailbox: string;
  readonly envelope: Uint8Array;
  readonly destination: Destination;
};

export type Destination = { readonly homeBox: string } & (
  | { readonly type: 'CommitSlot'; readonly epoch: bigint; readonly attempt: number }
  | { readonly type: 'Welcome'; readonly packageId: string }
  /** `number` counts the texts to this leaf. */
  | { readonly type: 'Leaf'; readonly leafId: string; readonly number: number }
);

/** The device for which an invitation is made. */
export type Guest = {
  readonly persona: string;
  readonly device: string;
  readonly rendezvous: string;
  readonly leafHome: string;
  readonly expiresAt: number;
};

export type Delivery = {
  readonly mailbox: string;
  readonly envelope: Uint8Array;
  /** For a commit slot: the home server's signed word on which envelope came first. */
  readonly receipt?: Uint8Array;
  /** The key of the home server from which the envelope came. */
  readonly homeBox: string;
  readonly installation: string;
};

export type Snapshot = { readonly session: string; readonly generation: bigint; readonly plaintext: Uint8Array };

export type Step = {
  /** Null when the step has changed nothing. */
  readonly snapshot: Snapshot | null;
  readonly events: readonly GroupEvent[];
  /** The commits and Welcomes that are new in the outbox. */
  readonly outbound: readonly OutboxRecord[];
};

export type ProcessStep = Step & {
  /** Whether the home server may forget the record: never, at once, or once the snapshot is confirmed. */
  readonly ack: { readonly type: 'Keep' | 'Now' | 'AfterCommitAck' };
  readonly outcome: { readonly type: 'Accepted' | 'Refused' };
};

export type ChangeKind = 'Add' | 'Remove' | 'Roles' | 'Update';

export type GroupEvent =
  | { readonly type: 'Message'; readonly leafId: string; readonly epoch: bigint; readonly body: Uint8Array }
  | { readonly type: 'Joined' | 'Removed' }
  | { readonly type: 'MemberAdded'; readonly leafId: string; readonly identity: string; readonly device: string }
  /** Comes for every member when this device itself was removed. */
  | { readonly type: 'MemberRemoved'; readonly leafId: string; readonly identity: string }
  /** This device's own change holds from this epoch on. */
  | { readonly type: 'CommitAccepted'; readonly kind: ChangeKind; readonly epoch: bigint }
  /** The member whose commit came first had no right to make it. This device's commit is in the outbox again, for the next attempt. */
  | { readonly type: 'CommitRedeposited'; readonly slot: string; readonly attempt: number }
  /** Another member's change came first. This device's change is in the outbox again, made for the new epoch. */
  | { readonly type: 'CommitRemade'; readonly kind: ChangeKind; readonly epoch: bigint }
  /** Another member's change came first, and this device's change makes no sense after it. `leafIds` are those that were to be added. */
  | { readonly type: 'CommitDropped'; readonly kind: ChangeKind; readonly leafIds: readonly string[] };
