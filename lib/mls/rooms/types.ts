import type { Unconfirmed } from '../custody/types.ts';
import type { GroupEvent, OutboxRecord, PackageRoute, Phase, ProcessStep, WatchEntry } from '../engine/types.ts';
import type { VaultContext } from '../vault/record-access.ts';
import type { VaultRefusal } from '../vault/vault-result.ts';

/** For whom the driver acts, and as long as `current` holds. */
export type RoomCustody = {
  readonly vault: VaultContext;
  /** By which this device agrees on keys with others. */
  readonly rendezvousKey: string;
  current(): boolean;
};

/**
 * How a call of the driver ended. "refused": nothing was done, and why. "pending": nobody knows yet whether what was done counts, and
 * with "stale" what the caller relied on has changed. "unknown": there is no such group here.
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
  /** The key by which this device agrees on keys is another one by now. */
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
  /** Somebody else may have a device that is still in the group. */
  | 'compromised-removal'
  /** None of the removals that are noted has ended. */
  | 'membership-full'
  /** Relays may know already what was to go to a home server alone. */
  | 'storage-outbox-recovery-fenced';

/** What a group's record says of the device that holds its leaf. */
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
  /** Of the newcomers whose Welcome still waits here. */
  readonly packages: readonly PackageRoute[];
  readonly outbox: readonly OutboxRecord[];
  readonly watch: readonly WatchEntry[];
};

/** What a step relies on: another generation gives "stale", another home server or installation is refused. */
export type StepExpectation = {
  readonly generation: bigint;
  readonly homeBox: string;
  /** The one that the home server has just named. */
  readonly installation: string;
};

/** The installation is left out before the home server has named it. */
export type TransportExpectation = Omit<StepExpectation, 'installation'> & { readonly installation?: string };

/** What a round tells a group. Receipts are those that the home server has signed. */
export type DriveInput =
  /** "prune-packages": Welcomes that nobody can use any more are given up. */
  | { readonly type: 'installation' | 'tick' | 'prune-packages' }
  /** By record id, what the home server has taken. */
  | { readonly type: 'delivered'; readonly records: readonly string[] }
  | { readonly type: 'deposit'; readonly receipt: Uint8Array }
  | {
      readonly type: 'slot';
      readonly attempt: number;
      readonly status: 'Void' | 'Expired';
      readonly receipt: Uint8Array;
    }
  /** Nothing came from this mailbox. */
  | { readonly type: 'drained'; readonly mailbox: string };

export type RoomDelivery = StepExpectation & {
  readonly mailbox: string;
  readonly envelope: Uint8Array;
  /** Of a commit slot alone. */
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
  /** Whether the group still belongs to this home server, before anything is sent there. */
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

/** What a home server tells of one attempt of a commit slot. `receipt` is the hash of the envelope that came first. */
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
 * What a round asks of a home server. Mailboxes, slots and receipts are 64 hex digits; a receipt is the SHA-256 of its envelope. A
 * request whose `current` ends is not sent.
 */
export interface DeliveryClient {
  /** Which home server this is. */
  readonly box: string;
  isCurrent(): boolean;
  /** Whoever waits gets "unavailable". */
  invalidate(): void;
  /** When nothing that was begun is under way any more. */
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
      /** Null for what is no Welcome. */
      readonly welcomeAcknowledged: boolean | null;
    }>
  >;
  /** "taken": another envelope came first, and `receipt` is that one's. */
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
  /** One page, after the given cursor. */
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
