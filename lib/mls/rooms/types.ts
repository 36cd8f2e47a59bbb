import type { Unconfirmed } from '../custody/types.ts';
import type { GroupEvent, OutboxRecord, PackageRoute, Phase, ProcessStep, WatchEntry } from '../engine/types.ts';
import type { VaultContext } from '../vault/record-access.ts';
import type { VaultRefusal } from '../vault/vault-result.ts';

/** The person for whom the driver acts, as long as `current` holds. */
export type RoomCustody = {
  readonly vault: VaultContext;
  /** The public key by which this device agrees on keys with others. */
  readonly rendezvousKey: string;
  current(): boolean;
};

/**
 * How a call of the driver ended. "refused": nothing was done, and why. "pending": whether the change counts is not known yet, and with
 * "stale" something that the caller relied on has changed. "unknown": there is no such group here.
 */
export type DriverOutcome<T> =
  | { readonly state: 'active'; readonly value: T }
  | { readonly state: 'refused'; readonly reason: RoomRefusal }
  | { readonly state: 'unknown' }
  | Unconfirmed;

export type RoomRefusal = RoomErrorReason | VaultRefusal | `engine:${string}`;

export type RoomErrorReason =
  | 'malformed'
  | 'room-exists'
  | 'room-limit'
  | 'replay'
  | 'experimental-disabled'
  | 'wrong-profile'
  | 'wrong-box'
  | 'wrong-installation'
  /** The group is bound to another device than the one that acts. */
  | 'stale-device'
  /** The device agrees on keys by another key than the group knows. */
  | 'stale-rendezvous'
  | 'not-joined'
  | 'update-required'
  | 'local-state-loss'
  | 'invitation-absent'
  | 'invitation-already-adopted'
  | 'wrong-invitation-context'
  | 'wrong-invitation-device'
  | 'response-must-be-recorded-first'
  | 'different-home-demo-held'
  | 'invalid-package-route'
  | 'package-route-full'
  | 'pending-add-full'
  | 'admin-required'
  | 'stale-admin-policy'
  | 'not-current-member'
  | 'unchanged-role'
  | 'last-admin'
  | 'unknown-removal'
  /** The removal is the proof that a device is out, so it stays as it is. */
  | 'frozen-removal'
  /** The keeper has not agreed to this. */
  | 'unapproved-request'
  /** The newcomer who is to be removed is not in the group yet. */
  | 'pending-add-unresolved'
  /** A stranger may have a lost device that is still in the group. */
  | 'compromised-removal'
  /** The owner of the device has lost it. */
  | 'compromised-device-admission'
  /** Another person has said that this device is theirs, and lost. */
  | 'device-person-conflict'
  /** There is no room to note a removal, as none of the noted ones has ended. */
  | 'membership-full'
  /** There is no room to note another of the person's devices. */
  | 'revocation-outbox-full'
  /** Relays may already know a request that was meant for a home server alone. */
  | 'storage-outbox-recovery-fenced';

/** The device that holds this person's leaf of a group, and its home server. */
export type RoomBinding = {
  readonly device: string;
  readonly credentialId: string;
  readonly rendezvousKey: string;
  readonly homeBox: string;
  /** Null before the Welcome has come. */
  readonly installation: string | null;
};

/** What a round needs to know of a group. */
export type DriverState = {
  readonly generation: bigint;
  readonly phase: Phase;
  /** Null when it is in no group. */
  readonly epoch: bigint | null;
  readonly binding: RoomBinding;
  /** The leaves of the members. */
  readonly members: readonly string[];
  /** The routes of newcomers whose Welcome still waits here. */
  readonly packages: readonly PackageRoute[];
  readonly outbox: readonly OutboxRecord[];
  readonly watch: readonly WatchEntry[];
};

/** The state on which a step relies: another generation gives "stale", and another home server or installation is refused. */
export type StepExpectation = {
  readonly generation: bigint;
  readonly homeBox: string;
  /** The installation that the home server has just named. */
  readonly installation: string;
};

/** The installation is left out before the home server has named it. */
export type TransportExpectation = Omit<StepExpectation, 'installation'> & { readonly installation?: string };

/** News that a round hands to a group. The home server has signed the receipts. */
export type DriveInput =
  /** "prune-packages" gives up Welcomes that their newcomers can no longer use. */
  | { readonly type: 'installation' | 'tick' | 'prune-packages' }
  /** The receipts of what the home server has taken, by record id. */
  | { readonly type: 'delivered'; readonly records: readonly string[] }
  | { readonly type: 'deposit'; readonly receipt: Uint8Array }
  | {
      readonly type: 'slot';
      readonly attempt: number;
      readonly status: 'Void' | 'Expired';
      readonly receipt: Uint8Array;
    }
  /** This mailbox was read and held nothing. */
  | { readonly type: 'drained'; readonly mailbox: string };

export type RoomDelivery = StepExpectation & {
  readonly mailbox: string;
  readonly envelope: Uint8Array;
  /** The signed receipt that comes with a commit slot. */
  readonly receipt?: Uint8Array;
};

export type StepReport = {
  readonly session: string;
  readonly generation: bigint;
  readonly events: readonly GroupEvent[];
  readonly outbound: readonly OutboxRecord[];
};

export type ProcessReport = StepReport & Pick<ProcessStep, 'ack' | 'outcome'>;

/** The part of the driver that a round needs. Refusals of the engine begin with "engine:". */
export interface DrivenRooms {
  driverState(custody: RoomCustody, session: string): Promise<DriverOutcome<DriverState>>;
  /** Checks that the group still belongs to this home server, before anything is sent there. */
  confirmTransport(custody: RoomCustody, session: string, expected: TransportExpectation): Promise<DriverOutcome<void>>;
  drive(
    custody: RoomCustody,
    session: string,
    expected: StepExpectation,
    input: DriveInput,
  ): Promise<DriverOutcome<StepReport>>;
  process(custody: RoomCustody, session: string, delivery: RoomDelivery): Promise<DriverOutcome<ProcessReport>>;
}

/** How a request to a home server ended. Times are whole seconds by its clock. */
export type BoxResult<T> =
  | { readonly state: 'ok'; readonly value: T; readonly serverTime: number | null }
  | {
      readonly state: 'refused';
      readonly status: number;
      readonly code: string | null;
      readonly serverTime: number | null;
    }
  /** The person's device did not sign it, or too many are under way. */
  | { readonly state: 'not-signed'; readonly reason: VaultRefusal }
  | { readonly state: 'unavailable' | 'malformed' };

/** What a home server says of one attempt of a commit slot. `receipt` is the hash of the envelope that came first. */
export type SlotStatus =
  | { readonly state: 'empty' }
  | {
      readonly state: 'filled';
      readonly attempt: number;
      readonly receipt: string;
      readonly signedReceipt: Uint8Array;
      readonly envelope: Uint8Array;
    }
  | {
      readonly state: 'expired' | 'void';
      readonly attempt: number;
      readonly receipt: string;
      readonly signedReceipt: Uint8Array;
    };

export type MailboxRecord = { readonly mailbox: string; readonly receipt: string; readonly envelope: Uint8Array };

/**
 * The requests of a round to a home server. Mailboxes, slots and receipts are 64 hex digits; a receipt is the SHA-256 of its envelope. A
 * request whose `current` ends is not sent.
 */
export interface DeliveryClient {
  /** The key of the home server. */
  readonly box: string;
  isCurrent(): boolean;
  /** Ends all requests: their callers get "unavailable". */
  invalidate(): void;
  /** Resolves when no request is under way any more. */
  settled(): Promise<void>;

  capabilities(current?: () => boolean): Promise<BoxResult<{ readonly installation: string }>>;
  deposit(
    mailbox: string,
    envelope: Uint8Array,
    current?: () => boolean,
  ): Promise<
    BoxResult<{
      readonly duplicate: boolean;
      readonly receipt: string;
      /** Null unless the envelope is a Welcome. */
      readonly welcomeAcknowledged: boolean | null;
    }>
  >;
  /** Puts a commit into a slot. "taken": another envelope came first, and `receipt` is that one's. */
  depositSlot(
    slot: string,
    attempt: number,
    envelope: Uint8Array,
    current?: () => boolean,
  ): Promise<
    BoxResult<{
      readonly outcome: 'won' | 'duplicate' | 'taken';
      readonly attempt: number;
      readonly receipt: string;
      readonly signedReceipt: Uint8Array | null;
    }>
  >;
  slotStatus(slot: string, attempt: number, current?: () => boolean): Promise<BoxResult<SlotStatus>>;
  /** Reads one page of the mailboxes, after the given cursor. */
  fetch(
    mailboxes: readonly string[],
    after: string | null,
    current?: () => boolean,
  ): Promise<BoxResult<{ readonly records: readonly MailboxRecord[]; readonly next: string | null }>>;
  ack(
    records: readonly Omit<MailboxRecord, 'envelope'>[],
    current?: () => boolean,
  ): Promise<BoxResult<{ readonly deleted: boolean; readonly acked: number }>>;
}
