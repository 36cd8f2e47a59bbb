import type { NostrEvent } from '../nostr/event.ts';
import type { WholeSpan } from './whole-span.ts';

/** All events of one kind with the same `d` tag: a conversation under one key of its room, or the rekeys of a room. */
export type ArchiveStream = { readonly kind: number; readonly d: string };

/** What a device keeps of an event. */
export type KeptEvent = {
  readonly event: NostrEvent;
  /** No relay ever gets it from this device: it was never meant for them, or its author has deleted it there. */
  readonly quiet?: true | undefined;
  /** Quiet only because it went over a relay of the person's own: where the room moves to a home node, it may go along. */
  readonly atHome?: true | undefined;
};

export type ArchiveSelection = {
  readonly limit: number;
  /** In whole seconds; events of that second belong to the answer. */
  readonly since?: number | undefined;
  /** Only events that stand after this one, newest first. */
  readonly before?: Pick<NostrEvent, 'created_at' | 'id'> | undefined;
  /** Without those that were kept as quiet. */
  readonly reseedable?: boolean | undefined;
};

export type ArchiveRead = ArchiveStream &
  ArchiveSelection & {
    /** Fails rather than leave anything out. */
    readonly checked?: boolean | undefined;
    /** The answer may lack something that was kept. May be called more than once. */
    readonly onIncomplete?: (() => void) | undefined;
  };

export type KeepOptions = {
  readonly quiet?: boolean | undefined;
  /** The id of the room's keys under which the event was written. Once nobody has these keys, the event is of no use. */
  readonly epoch?: string | undefined;
};

/** What a room's conversations and sessions see of everything that this device has kept of it. */
export type ArchivePort = {
  /** Returns at once and never fails. */
  keep(event: NostrEvent, options?: KeepOptions): void;
  /** Newest first. What was kept before the call belongs to the answer. Fails only when `checked`. */
  read(wanted: ArchiveRead): Promise<readonly NostrEvent[]>;
  /** Resolves when nothing of the stream waits to be written, or the disk takes nothing. Gives whether all is written. */
  written(stream: ArchiveStream): Promise<boolean>;
  /** Without them, relays are asked for everything each time. */
  readonly spans?: WholeSpans | undefined;
};

/** What one person's conversations know of the gaps in what was kept, by names that they choose. */
export type WholeSpans = {
  get(name: string): WholeSpan | null;
  /** Never fails. */
  set(name: string, span: WholeSpan | null): void;
  /** Once a day, when its turn comes, the conversation asks for everything. Gives the end of that. */
  askDaily(conversation: DailyQuestion): () => void;
};

export type DailyQuestion = {
  /** When it was last asked, in whole seconds. Null while nobody could answer. */
  readonly askedAt: number | null;
  ask(): Promise<void>;
};

/** For a browser that keeps no archive, and for those who only look. */
export const NO_ARCHIVE: ArchivePort = { keep() {}, read: async () => [], written: async () => false };

/** Another window was quicker. Trying again helps. */
export class ArchiveChangedError extends Error {
  override readonly name = 'ArchiveChangedError';

  constructor(message = 'Saved history changed while reading. Try again.') {
    super(message);
  }
}

/** This device cannot read or write what it keeps. The person has to know. */
export class ArchiveStorageError extends Error {
  override readonly name = 'ArchiveStorageError';
}

/** The order of all answers. */
export const compareNewestFirst = (
  a: Pick<NostrEvent, 'created_at' | 'id'>,
  b: Pick<NostrEvent, 'created_at' | 'id'>,
): number => b.created_at - a.created_at || (a.id < b.id ? 1 : a.id > b.id ? -1 : 0);
