import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** A message on its way out, as its sender hands it over. */
export type PendingMessage = {
  readonly id: string;
  /** The name of its conversation. */
  readonly channel: string;
  readonly text: string;
  /** The names of its files. */
  readonly files: readonly string[];
  readonly event: NostrEvent;
  /** The participant who wrote it: another person may open the room at this device next. Earlier versions have not kept that. */
  readonly writer?: string | undefined;
  /** Settles as the publication does. Called again, with the same event, until one succeeds. */
  publish(event: NostrEvent): Promise<unknown>;
  /** Outlives the program. */
  readonly durable: boolean;
  /** Whether the event can be read on a relay. Null when none has it, and not all of them say so. */
  isKept?(event: NostrEvent): Promise<boolean | null>;
  /** Makes a message anew that cannot be sent as it is. Without an answer it stays so; never rejects. */
  readonly renew?: Renew | undefined;
  /** The person may take it back into the message box. */
  readonly editable?: boolean | undefined;
  /** Its files wait for the room's own storage. Until they are there, the message is not sent. */
  readonly storage?: boolean | undefined;
  /** What can be done about them here. */
  readonly held?: HeldFiles | undefined;
};

export type HeldFiles = {
  /** Brings them to the storage. Rejects with `NotYetError`. */
  bring(signal: AbortSignal): Promise<void>;
  /** Their message is given up. */
  drop(): void;
};

export type Renew = (record: PendingRecord) => Promise<RenewedMessage | undefined>;

export type RenewedMessage = Pick<PendingMessage, 'id' | 'event' | 'text' | 'files' | 'publish'>;

/**
 * - `holding`: the person can still undo it
 * - `waiting`: for a connection, or for what `reason` says
 * - `sending`: an answer of the relays is awaited
 * - `moved`: its conversation is over, so it can only be taken back
 * - `refused`: every relay said no
 * - `unknown`: no relay answered, so it may be out or not
 */
export type PendingState = 'holding' | 'waiting' | 'sending' | 'moved' | 'refused' | 'unknown';

/** The same message as the outbox keeps it. The values change; ask again after each change. */
export type PendingRecord = Omit<PendingMessage, 'publish' | 'isKept' | 'held'> & {
  readonly state: PendingState;
  /** Milliseconds since 1970. */
  readonly holdUntil: number;
  /** When it is tried again by itself, or null. */
  readonly retryAt: number | null;
  /** The sentence that says why it was not sent, where there is one. */
  readonly reason: string | null;
  /** A relay has taken it. It stays here until the conversation shows it. */
  readonly acknowledged: boolean;
  /** It is being made anew. */
  readonly renewing: boolean;
  /** Its files are on their way. It can still be taken back. */
  readonly uploading: boolean;
};

/** Thrown by `publish` when the room cannot take the message yet: it waits with this sentence and never gives up. */
export class NotYetError extends Error {
  override readonly name: string = 'NotYetError';
}

/** The room's storage needs the person's help first: waits as well, but is not tried again by itself. */
export class StorageStuckError extends NotYetError {
  override readonly name = 'StorageStuckError';
}

/** Relays and readers may refuse an event that is older. */
const OLDEST_SECONDS = 86_400;

/** It is never sent again as it is, only made anew when the person asks for it. */
export const isTooOld = (record: Pick<PendingRecord, 'event'>, nowSeconds: number): boolean =>
  nowSeconds - record.event.created_at >= OLDEST_SECONDS;
