import type { Filter, NostrEvent } from './event.ts';
import type { Urgency } from './relay-turns.ts';

export type RelayDescription = {
  readonly url: string;
  readonly read: boolean;
  readonly write: boolean;
  /** It is a box of the person's own circle: what reaches only such relays has not gone out into the world. */
  readonly circle?: true;
};

/** What a room speaks through: relays, or later a home node or a quiet drop. */
export type Transport = {
  /** Resolves once a relay accepted the event, rejects when none did. */
  publish(event: NostrEvent): Promise<unknown>;
  /**
   * Gives only events whose id and signature are right. They may arrive more than once, and already during the call. `onStoredEnd` means "stop waiting", never "complete".
   * `urgency` counts after a relay has asked for a pause; without it, that of the transport does. Gives the end of the
   * subscription.
   */
  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source?: string) => void,
    onStoredEnd?: () => void,
    urgency?: Urgency,
  ): () => void;
  close(): void;
  /** Whether any relay is connected now. A transport without it always is. */
  readonly connected?: boolean;
  /** Told when that changes. */
  onConnection?(listener: () => void): () => void;
  /** Told each new key of the room. */
  rekey?(key: Uint8Array): void;
  describe?(): readonly RelayDescription[];
};
