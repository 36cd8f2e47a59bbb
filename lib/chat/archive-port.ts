import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { WholeSpan } from './whole-span.ts';

/** All events of one kind with the same `d` tag: a conversation under one key of its room, or the rekeys of a room. */
export type ArchiveStream = { readonly kind: number; readonly d: string };

/** An event in the archive of a device. */
export type KeptEvent = {
  readonly event: NostrEvent;
  /** This device never sends the event to a relay, because it was never meant for relays, or its author has deleted it there. */
  readonly quiet?: true | undefined;
  /** The event is quiet only because it went over the person's own relay. When the room moves to a home node, it may move along. */
  readonly atHome?: true | undefined;
};

export type ArchiveSelection = {
  readonly limit: number;
  /** Includes the events of that second. */
  readonly since?: Seconds | undefined;
  /** Only events that come after this one in the order newest first. */
  readonly before?: Pick<NostrEvent, 'created_at' | 'id'> | undefined;
  /** Leaves out events that were kept as quiet. */
  readonly reseedable?: boolean | undefined;
};

export type ArchiveRead = ArchiveStream &
  ArchiveSelection & {
    /** Rejects instead of leaving events out. */
    readonly checked?: boolean | undefined;
    /** Called when the answer may lack kept events. It may be called more than once. */
    readonly onIncomplete?: (() => void) | undefined;
  };

export type KeepOptions = {
  readonly quiet?: boolean | undefined;
  /** The id of the room's keys that sealed the event. Without these keys it cannot be read any more. */
  readonly epoch?: string | undefined;
};

/** The archive as a room's conversations and sessions see it. */
export type ArchivePort = {
  /** Returns at once and never throws. */
  keep(event: NostrEvent, options?: KeepOptions): void;
  /** Newest first. Includes everything that was kept before the call. Rejects only with `checked`. */
  read(wanted: ArchiveRead): Promise<readonly NostrEvent[]>;
  /** Resolves when no event of the stream waits to be written, or the disk accepts none. Returns whether all are written. */
  written(stream: ArchiveStream): Promise<boolean>;
  /** Without them, relays are asked for everything each time. */
  readonly spans?: WholeSpans | undefined;
};

/** What one person's conversations know of gaps in the archive. Each conversation chooses its own names. */
export type WholeSpans = {
  get(name: string): WholeSpan | null;
  /** Never throws. */
  set(name: string, span: WholeSpan | null): void;
  /** Lets the conversation ask for everything once a day, when its turn comes. Returns a function that ends this. */
  askDaily(conversation: DailyQuestion): () => void;
};

export type DailyQuestion = {
  /** When relays were last asked for everything. Null while none could answer. */
  readonly askedAt: Seconds | null;
  ask(): Promise<void>;
};

/** For a browser that keeps no archive, and for logs that only read. */
export const NO_ARCHIVE: ArchivePort = { keep() {}, read: async () => [], written: async () => false };

/** Another window has changed the archive first. The caller may try again. */
export class ArchiveChangedError extends Error {
  override readonly name = 'ArchiveChangedError';

  constructor(message = 'Saved history changed while reading. Try again.') {
    super(message);
  }
}

/** This device cannot read or write its archive. The person has to be told. */
export class ArchiveStorageError extends Error {
  override readonly name = 'ArchiveStorageError';
}

/** The order of events in all answers. */
export const compareNewestFirst = (
  a: Pick<NostrEvent, 'created_at' | 'id'>,
  b: Pick<NostrEvent, 'created_at' | 'id'>,
): number => b.created_at - a.created_at || (a.id < b.id ? 1 : a.id > b.id ? -1 : 0);
