import type { AdminInvitationContext } from '../formats/invitation-context.ts';
import type { PersonCredential } from '../formats/person-credential.ts';

/**
 * What this program needs of an engine for private groups. The engine is a module of its own, which only some builds have: who uses
 * one gets it handed in.
 *
 * Keys, digests and identifiers are 32 bytes. What counts changes is `bigint`, since it has 64 bits.
 */
export type QmlsEngine = {
  /** `staged` is the list that was last sent to the witness, as long as nobody knows what became of it. */
  openCoordinator(
    state: Uint8Array,
    active: readonly CustodyObject[],
    staged: readonly CustodyObject[] | null,
  ): Coordinator;
  /** The first state of an installation, which holds nothing yet. Its witness gets to know it by the digest. */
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

/** What follows from an answer of the witness. */
export type Decision =
  { readonly type: 'active' | 'resend' | 'promote' | 'wait' } | { readonly type: 'fenced'; readonly reason: string };

/** Knows whether what this installation holds is the newest. Its `state` is to be stored after every answer. */
export interface Coordinator {
  readonly state: Uint8Array;
  /** Why this installation may never be used again. */
  readonly fenced: string | null;
  /** The installation was given up, and it is not known yet that its witness has retired it. */
  readonly retiring: boolean;
  /** The last answer was a refusal: the witness does not know this subject or writer. */
  readonly refused: boolean;

  /** Requests to the witness have 1 to 256 bytes. */
  read(): Uint8Array;
  onRead(answer: WitnessAnswer): Decision;
  /** To be sent as an advance, when that was decided. */
  resend(): Uint8Array;
  onAdvance(answer: WitnessAnswer): Decision;

  /** Throws an `EngineError`: "Unchanged" or "SequenceExhausted". */
  stage(objects: readonly CustodyObject[]): Staged;
  /** Only when that was decided. */
  promote(): Promotion;
  sessionMarks(): readonly SessionMark[];

  /** This installation is given up, whatever it held. */
  installationReplaced(): void;
  /** Null when nothing has to be found out. */
  retiringRead(): Uint8Array | null;
  onRetiringRead(answer: WitnessAnswer): void;
}

/** The state is stored before the request is asked for: what was sent must never be unknown here. */
export type Staged = { readonly state: Uint8Array; staged(): Uint8Array };

/** The state is stored before anybody acts on the marks. */
type Promotion = { readonly state: Uint8Array; promoted(): readonly SessionMark[] };

export type EngineErrorCode = 'CoordinatorMalformed' | 'Unchanged' | 'SequenceExhausted' | GroupErrorCode;

export type GroupErrorCode =
  | 'SnapshotMalformed'
  | 'InvitationMalformed'
  | 'ResponseMalformed'
  /** The invitation has another answer already. */
  | 'ResponseDiffers'
  | 'CapabilitiesMalformed'
  | 'ReceiptInvalid'
  | 'NotActive'
  | 'NotAllowed'
  /** The last change of this device is not decided yet. */
  | 'CommitPending'
  | 'UnknownRecord'
  | 'TooLarge';

/** Comes from another module: told apart by `code`, never by a class. */
export type EngineError = Error & { readonly kind: 'engine'; readonly code: EngineErrorCode };

/**
 * The engine's second half: groups. Identifiers are 64 hex digits, times whole seconds. What it is given may be wiped as soon as a
 * call has ended, and what it gives belongs to the caller.
 */
export type GroupEngine = {
  /** Throws an `EngineError` for a snapshot that it did not make. */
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
  /** Throws an `EngineError` unless the invitation is for this device, from that person, and still good. */
  prepareAdminInvitationCapability(
    platform: Platform,
    now: number,
    binding: BindingTerms,
    invitation: Uint8Array,
    inviter: string,
  ): Promise<JoinPreparation>;
  /** Throws an `EngineError` unless whoever it names as inviter has signed it. */
  inspectAdminInvitation(now: number, invitation: Uint8Array): InspectedInvitation;
  /** For the inviter, to open what the guest answers. */
  prepareAdminInvitationIntroduction(platform: Platform, now: number, invitation: Uint8Array): IntroductionPreparation;
  /** Gives the installation of a home server that has answered what it can do. */
  parseCapabilities(body: Uint8Array): string;
};

/** Whose device it is that acts. */
export type Platform = {
  readonly device: string;
  /** By which it agrees on keys with others. */
  readonly rendezvousKey: string;
};

/** What the device's next leaf binding says. */
export type BindingTerms = {
  readonly credential: PersonCredential;
  readonly device: string;
  readonly homeBox: string;
  readonly expiresAt: number;
};

/** Where a snapshot was found. Only what never left its place may go on: a copy would use keys a second time. */
export type RestartClass = 'TrustedLocalRestart' | 'DetectedImport' | 'DetectedClone' | 'DetectedStateLoss';

/** To be signed by the device. `operation` names what the engine is doing. */
export type SignRequest = {
  readonly operation: string;
  readonly body: Uint8Array;
  readonly digest: string;
  readonly expiresAt: number;
};

/** Wants the secret of 32 bytes that this device has in common with another's rendezvous key. */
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
  /** Throws an `EngineError` for an answer that is not from the guest of this invitation. */
  openCapability(secret: Uint8Array, response: Uint8Array): Promise<Capability>;
}

export type InspectedInvitation = { readonly contextBytes: Uint8Array; readonly context: AdminInvitationContext };

/** With which one device can be added to one group. */
export type Capability = { readonly info: CapabilityInfo; readonly keyPackage: Uint8Array };

type CapabilityInfo = {
  readonly identity: string;
  readonly device: string;
  readonly credentialId: string;
  readonly bindingExpiresAt: number;
  readonly credentialExpiresAt: number;
  readonly route: PackageRoute;
};

/** How the Welcome gets to a newcomer. */
export type PackageRoute = {
  readonly packageId: string;
  readonly welcomeMailbox: string;
  readonly homeBox: string;
  readonly leafId: string;
  readonly expiresAt: number;
};

/**
 * One group, as one device has it. A call that changes it gives a snapshot of the next generation, which holds whatever goes out
 * because of it: it has to be stored before anything is sent. Changes of who is in wait beside the old state until the home server
 * has said whose came first.
 */
export interface MlsSession {
  readonly id: string;
  readonly generation: bigint;
  /** The newest generation that the witness has confirmed. */
  readonly ackedGeneration: bigint;
  readonly profile: 'InvitationAdmins2';
  readonly groupId: string;
  /** Null before it has joined. */
  readonly installation: string | null;
  /** Zeros before it has joined. */
  readonly homeBox: string;
  readonly phase: Phase;
  /** Null when it is in no group. */
  readonly epoch: bigint | null;
  readonly ownLeafId: string;
  readonly members: readonly GroupMember[];
  /** What to read, in this order. */
  readonly watchList: readonly WatchEntry[];
  /** What to send, in this order, and no more than a round could take. */
  readonly outbox: readonly OutboxRecord[];
  /** The own binding has run out: others would take no change from here. */
  updateRequired(now: number): boolean;
  getCurrentAdminRolesV1(): AdminRoles;

  send(body: Uint8Array): Promise<Step>;
  process(now: number, delivery: Delivery): Promise<ProcessStep>;
  add(now: number, capabilities: readonly Capability[]): Promise<Step>;
  remove(now: number, leafId: string): Promise<Step>;
  /** Counts only while the admins are still those of `commitment`. */
  setAdminRolesV1(now: number, commitment: string, adminLeafIds: readonly string[]): Promise<Step>;
  prepareUpdate(now: number, binding: BindingTerms): SignRequest;
  completeUpdate(now: number, request: SignRequest, signature: string): Promise<Step>;

  /** The rendezvous key is that of this device. */
  prepareAdminInvitation(
    now: number,
    rendezvousKey: string,
    guest: Guest,
  ): SignRequest & { readonly context: AdminInvitationContext };
  completeAdminInvitation(now: number, request: SignRequest, signature: string): Promise<Step>;
  /** Null for one that has run out. */
  issuedInvitation(invitationId: string): Uint8Array | null;
  /** What this guest answers to the inviter. */
  invitationResponse(): Uint8Array;
  /** An invitation takes one answer. The same once more changes nothing. */
  recordInvitationResponse(now: number, invitationId: string, response: Uint8Array): Promise<Step>;

  tick(now: number): Promise<Step>;
  observeInstallation(installation: string): Promise<Step>;
  outboundDelivered(recordIds: readonly string[]): Promise<Step>;
  /** What the home server has signed when the commit came. It is decided only by `process`, with the envelope that came first. */
  depositResult(receipt: Uint8Array): Promise<Step>;
  /** "Expired": the home server knows which commit came first, and has it no more. */
  slotStatus(now: number, attempt: number, status: 'Void' | 'Expired', receipt: Uint8Array): Promise<Step>;
  /** Nothing came from this mailbox. */
  mailboxDrained(now: number, mailbox: string): Promise<Step>;

  commitAck(generation: bigint): void;
  free(): void;
}

export type Phase =
  | { readonly type: 'PendingJoin' | 'Active' | 'Removed' }
  | {
      readonly type: 'NeedsRecovery';
      /** "Gap": the home server no longer has a change that this device has missed. */
      readonly reason: 'Gap' | 'Installation' | Exclude<RestartClass, 'TrustedLocalRestart'>;
    };

export type GroupMember = {
  readonly leafId: string;
  readonly identity: string;
  readonly device: string;
  readonly homeBox: string;
  readonly bindingExpiresAt: number;
  readonly own: boolean;
  /** Its Welcome still waits here. */
  readonly pending: boolean;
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
  | { readonly kind: 'Welcome' | 'Leaf' | 'RetainedLeaf' }
  | { readonly kind: 'CommitSlot'; readonly attempt: number }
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
  /** `number` is that of the text. */
  | { readonly type: 'Leaf'; readonly leafId: string; readonly number: number }
);

/** Whom an invitation is for. */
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
  /** Of a commit slot: which envelope came first, signed by the home server. */
  readonly receipt?: Uint8Array;
  /** The home server from which it came. */
  readonly homeBox: string;
  readonly installation: string;
};

export type Snapshot = { readonly session: string; readonly generation: bigint; readonly plaintext: Uint8Array };

export type Step = {
  /** Null when nothing has changed. */
  readonly snapshot: Snapshot | null;
  readonly events: readonly GroupEvent[];
  /** Commits and Welcomes that are new in the outbox. */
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
  | { readonly type: 'MemberRemoved'; readonly leafId: string }
  /** This device's own change holds, from this epoch on. */
  | { readonly type: 'CommitAccepted'; readonly kind: ChangeKind; readonly epoch: bigint }
  /** Whoever was first had no right to it. The own commit is in the outbox again, for the next attempt. */
  | { readonly type: 'CommitRedeposited'; readonly slot: string; readonly attempt: number }
  /** Another's change was first. The own one is in the outbox again, made for the new epoch. */
  | { readonly type: 'CommitRemade'; readonly kind: ChangeKind; readonly epoch: bigint }
  /** Another's change was first, and the own one makes no sense after it. `leafIds` are those that were to be added. */
  | { readonly type: 'CommitDropped'; readonly kind: ChangeKind; readonly leafIds: readonly string[] };
