import type { Seconds } from '../flow/clock.ts';
import type { Filter, NostrEvent } from './event.ts';
import type { Urgency } from './relay-turns.ts';
import type { Gap } from './stored-answer.ts';

export type RelayDescription = {
  readonly url: string;
  readonly read: boolean;
  readonly write: boolean;
  /** The relay is a box of the person's own circle: an event that reaches only such relays is not public. */
  readonly circle?: true;
};

/**
 * Called when no more stored events are awaited, and again when a slower relay has answered after all. For each filter,
 * `wholeSince` is the second since which all events have come that the reached relays hold. It is undefined while one of them
 * still owes its answer, and where the transport cannot tell. `isFromAll` is false while any relay has not answered that may hold
 * more, also one that was not reached.
 */
export type OnStoredEnd = (wholeSince?: readonly number[], isFromAll?: boolean) => void;

/**
 * For each filter, the second from which on a relay may have new events, when it had given everything by `askedAt`. Undefined
 * where it has to be asked for everything again.
 */
export type NewSince = (askedAt: Seconds) => readonly (Seconds | undefined)[];

export type SubscriptionTerms = {
  /** Counts after a relay has asked for a pause. Without it, that of the transport does. */
  readonly urgency?: Urgency | undefined;
  /** Asked before the signature is checked, which is the dearest part. An event that it refuses never reaches `onEvent`. */
  readonly wants?: ((event: NostrEvent) => boolean) | undefined;
  /**
   * For a person who waits. Told before the end when more than half of the relays have given what they hold, and the others are out
   * of reach or send nothing at all. That is enough to go on with what has come. That something does not exist, only the end can tell: one
   * relay may hide it while another is slow.
   */
  readonly onMostAnswered?: (() => void) | undefined;
  /**
   * For a subscriber that asks by itself for old events that reach a relay late. A relay that comes back then sends only what it
   * may have received since its last whole answer. Such a filter counts for stored events alone: another one without stored
   * events has to bring the new ones, which may have an old date.
   */
  readonly newSince?: NewSince | undefined;
  /**
   * Called after the end of the stored events, when a relay has come back and may have returned only the newest of what it has. The
   * subscriber has to ask for the rest.
   */
  readonly onGap?: ((gap: Gap) => void) | undefined;
};

/** A key that a room had until that second. */
export type LeftKey = { readonly key: Uint8Array; readonly leftAt: Seconds };

/** The connection through which a room sends and receives: relays, a home node or a quiet drop. */
export type Transport = {
  /** Resolves once a relay has accepted the event, and rejects when none did. */
  publish(event: NostrEvent): Promise<unknown>;
  /**
   * Calls `onEvent` only with events whose id and signature are valid. They may arrive more than once, and already during the
   * call. `isStored` is true for events of a relay's answer, and false for newly published ones. `urgency` decides the order
   * after a relay has asked for a pause. Without it, the transport's own counts. `wants` is asked before the signature is
   * checked, which is the most expensive part, and events that it refuses are dropped. Returns a function that ends the
   * subscription.
   */
  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source?: string, isStored?: boolean) => void,
    onStoredEnd?: OnStoredEnd,
    terms?: SubscriptionTerms,
  ): () => void;
  close(): void;
  /** Whether it was closed. Some transports throw when they are asked after that. */
  readonly closed?: boolean;
  /** Whether a relay is connected now. A transport without this field is always connected. */
  readonly connected?: boolean;
  /** The listener is called when `connected` changes. */
  onConnection?(listener: () => void): () => void;
  /** Called with each new key of the room, in a copy of its own, and with the keys before it. */
  rekey?(key: Uint8Array, before: readonly LeftKey[]): void;
  /** Called with true while waiting events may not leave, because a removed member may have the room's key. */
  hold?(isHeld: boolean): void;
  /** Throws the sentence that says why an event cannot travel this way. */
  checkSize?(event: NostrEvent): void;
  /** The number of seconds until a waiting event leaves. Null for any other event. */
  secondsUntil?(eventId: string): number | null;
  describe?(): readonly RelayDescription[];
};
