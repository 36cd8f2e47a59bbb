import type { Filter, NostrEvent } from './event.ts';
import type { Urgency } from './relay-turns.ts';

export type RelayDescription = {
  readonly url: string;
  readonly read: boolean;
  readonly write: boolean;
  /** It is a box of the person's own circle: what reaches only such relays has not gone out into the world. */
  readonly circle?: true;
};

/**
 * Told when there is nothing more to wait for, and again when a relay that took longer has answered after all. For each filter,
 * `wholeSince` is the second since which everything has come that the relays hold which were reached. It is missing while one
 * of them owes its answer, and where nobody can tell.
 */
export type OnStoredEnd = (wholeSince?: readonly number[]) => void;

/** A key that a room had until that second. */
export type LeftKey = { readonly key: Uint8Array; readonly leftAt: number };

/** What a room speaks through: relays, or later a home node or a quiet drop. */
export type Transport = {
  /** Resolves once a relay accepted the event, rejects when none did. */
  publish(event: NostrEvent): Promise<unknown>;
  /**
   * Gives only events whose id and signature are right. They may arrive more than once, and already during the call.
   * `isStored` is true for those that relays give as their answer, and do not pass on by themselves.
   * `urgency` counts after a relay has asked for a pause; without it, that of the transport does. `wants` is asked before the
   * signature is checked, which is the dearest part, and keeps from `onEvent` what it refuses. Gives the end of the subscription.
   */
  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source?: string, isStored?: boolean) => void,
    onStoredEnd?: OnStoredEnd,
    urgency?: Urgency,
    wants?: (event: NostrEvent) => boolean,
  ): () => void;
  close(): void;
  /** Whether any relay is connected now. A transport without it always is. */
  readonly connected?: boolean;
  /** Told when that changes. */
  onConnection?(listener: () => void): () => void;
  /** Told each new key of the room, in a copy of its own, and those before it. */
  rekey?(key: Uint8Array, before: readonly LeftKey[]): void;
  /** Told whether what still waits in it may leave: somebody who was removed may have the room's key. */
  hold?(isHeld: boolean): void;
  /** Throws the sentence that says why an event cannot travel this way. */
  checkSize?(event: NostrEvent): void;
  /** Within how many seconds an event leaves that waits in it. Null for any other. */
  secondsUntil?(eventId: string): number | null;
  describe?(): readonly RelayDescription[];
};
