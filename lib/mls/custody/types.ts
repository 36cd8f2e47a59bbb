import type { WitnessAnswer } from '../engine/types.ts';

/**
 * The readable part of a persona's sealed objects. Their bytes are wiped when the call that gave them ends: callers copy what they need.
 */
export interface PersonaView {
  /** Which of this person's browsers this is, in 64 hex digits. A browser that starts afresh gets another one. */
  readonly installation: string;
  /** `id` is the hex of a text that names the object. */
  readVault(id: string): Promise<Uint8Array | null>;
  readSession(id: string): Promise<StoredSession | null>;
}

export type StoredSession = { readonly generation: bigint; readonly snapshot: Uint8Array };

/** One turn over a persona's sealed objects. What it changes counts only when the turn ends "active". */
export interface PersonaTransaction extends PersonaView {
  putVault(id: string, plain: Uint8Array): Promise<void>;
  /** The generation must be above the stored one. */
  putSession(id: string, generation: bigint, snapshot: Uint8Array): Promise<void>;
  dropVault(id: string): Promise<void>;
  dropSession(id: string): Promise<void>;
}

/** The generation that the witness confirms, by session. */
export type SessionMarks = ReadonlyMap<string, bigint>;

/** The witness's answer about a persona, and with "active" the result of the call. */
export type ConfirmedState<T> =
  { readonly state: 'active'; readonly value: T; readonly marks: SessionMarks } | Unconfirmed;

export type Unconfirmed = Pending | Fenced;

export type Pending = {
  readonly state: 'pending';
  readonly reason: 'stale' | 'not-enrolled' | 'witness-unavailable';
  /** The witness answered that it does not know this subject or writer. */
  readonly refused: boolean;
};

/** This installation can never be used again: it is damaged, or does not hold the newest state. */
type Fenced = {
  readonly state: 'fenced';
  readonly reason: string;
  readonly subject: string | null;
  /** Whether the witness has still to learn that this installation is gone. */
  readonly retiring: boolean;
};

/** Lets a persona's objects be used only while its witness confirms that they are the newest. */
export interface PersonaCoordinator {
  /** Runs a turn. `activated` gets the marks before anyone else can change the persona, and may not wait. */
  transact<T>(
    persona: string,
    work: (turn: PersonaTransaction) => Promise<T>,
    current: () => boolean,
    activated?: (marks: SessionMarks) => void,
  ): Promise<ConfirmedState<T>>;
  /** Asks the witness how the persona stands, and changes nothing. */
  status(persona: string, current?: () => boolean): Promise<ConfirmedState<void>>;
  /** Answers without the witness, from what a turn of this window has confirmed and no window has changed since. */
  readConfirmed<T>(
    persona: string,
    work: (view: PersonaView) => Promise<T>,
    current: () => boolean,
  ): Promise<ConfirmedState<T>>;
  /** Runs `effect` with the result of `work`, while no window can change the persona. `effect` may not enter the persona again. */
  withConfirmedEffect<T, Result>(
    persona: string,
    work: (view: PersonaView) => Promise<T>,
    effect: (value: T) => Promise<Result>,
    current: () => boolean,
  ): Promise<ConfirmedState<Result>>;
  /** Destroys what the persona holds here. With `installation`, only if the persona still has that one. */
  clear(persona: string, current: () => boolean, installation?: string): Promise<ConfirmedState<never>>;
  /** Notes the keeper's word that the witness has retired this subject: the persona may start afresh. */
  keeperConfirmsRetired(persona: string, subject: string, current: () => boolean): Promise<boolean>;
  /** Makes the next read of one persona, or of all, ask the witness again. */
  invalidate(persona?: string): void;
}

/** How a persona's witness is reached. The fields are texts, as they stand in the sealed record. */
export type WitnessRoute = {
  readonly routeId: string;
  readonly pairedRouteSecret: string;
  readonly card: string;
  readonly cardSerial: string;
  readonly cardVerifiedAt: string;
  readonly relayUrls: readonly string[];
};

export type WitnessConnection = {
  read(request: Uint8Array): Promise<WitnessAnswer>;
  advance(request: Uint8Array): Promise<WitnessAnswer>;
  close(): Promise<void>;
};

/** Opens a connection to the witness, or gives null when none may be made. The seed is wiped as soon as the call returns. */
export type WitnessChannels = (
  persona: string,
  writerSeed: Uint8Array,
  route: WitnessRoute | null,
  current: () => boolean,
) => Promise<WitnessConnection | null>;

export type PersonaStorageCode =
  'unavailable' | 'closed' | 'invalid' | 'conflict' | 'seal-lost' | 'missing-record' | 'full';

export class PersonaStorageError extends Error {
  override readonly name = 'PersonaStorageError';

  constructor(
    readonly code: PersonaStorageCode,
    options?: ErrorOptions,
  ) {
    super(
      code === 'full' ? 'There is no room left for private groups in this browser.' : `MLS persona storage: ${code}`,
      options,
    );
  }
}

/** A protected object is damaged. The persona can never be used again. */
export class InvalidVaultError extends Error {
  override readonly name = 'InvalidVaultError';
}
