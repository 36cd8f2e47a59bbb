import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import { EventRejectedError, NoRelayReachedError } from '../../../../lib/nostr/relay-publisher.ts';
import { NotYetError, type PendingMessage, type PendingRecord, type PendingState } from './pending-message.ts';
import type { SavedMessage } from './saved-messages.ts';

/** A message inside the outbox. Everybody else sees it as a `PendingRecord`. */
export type Entry = { -readonly [Key in keyof PendingRecord]: PendingRecord[Key] } & {
  /** The person's own relay, where it was written for that alone. By no other way does it leave this device. */
  readonly route: string | null;
  /** A restored message has none until it is resumed. */
  publish: PendingMessage['publish'] | null;
  isKept?: PendingMessage['isKept'];
  held?: PendingMessage['held'];
  /** What the saved record has in its place: itself, the message that was made anew of it, or nothing as it leaves. */
  savedAs: Entry | null;
  /** A relay left it without an answer, or another window sends it. It stays `unknown`, whatever is said of it later. */
  mayBeOut: boolean;
  /** Its conversation does not take it any more as it is. */
  isOver: boolean;
  /** It comes from an earlier visit, which may have put it into the conversation already. */
  readonly isRestored: boolean;
  /** It stands in the conversation, with a mark that says how far it has come. */
  isShown: boolean;
  /** Nothing more happens with it by itself. */
  hasGivenUp: boolean;
  /** Failures, and answers of "not yet", since the person last asked. */
  failures: number;
  waits: number;
  stopTimer: () => void;
  /** Of its files. */
  stopUpload: () => void;
};

type EntryStart = Omit<PendingMessage, 'publish' | 'isKept'> &
  Pick<Entry, 'publish' | 'isKept'> & { readonly route?: string | null | undefined };

export function createEntry(message: EntryStart, state: PendingState, holdUntil = 0, isRestored = false): Entry {
  const entry: Entry = {
    ...message,
    route: message.route ?? null,
    state,
    holdUntil,
    retryAt: null,
    reason: null,
    acknowledged: false,
    renewing: false,
    uploading: false,
    savedAs: null,
    mayBeOut: state === 'unknown',
    isOver: false,
    isRestored,
    isShown: false,
    hasGivenUp: false,
    failures: 0,
    waits: 0,
    stopTimer() {},
    stopUpload() {},
  };
  entry.savedAs = entry;
  return entry;
}

export const restoreEntry = ({ state, holdUntil, ...message }: SavedMessage): Entry =>
  createEntry(
    { ...message, durable: true, publish: null },
    holdUntil && state === 'waiting' ? 'holding' : state,
    holdUntil,
    true,
  );

/** A relay has taken it, on this visit or on an earlier one. */
export const isTaken = ({ acknowledged, isShown }: Entry): boolean => acknowledged || isShown;

/** A relay keeps it. */
export const isSettled = ({ savedAs, acknowledged }: Entry): boolean => savedAs === null && acknowledged;

/** Where the conversation shows it, this device may have kept it. */
export const mayBeOwnCopy = ({ acknowledged, isRestored }: Entry): boolean => acknowledged || isRestored;

/** It stands among the unsent ones: not while it is being taken back, nor where the conversation tells the same. */
export const isListed = ({ savedAs, acknowledged, isShown, hasGivenUp }: Entry): boolean =>
  (savedAs !== null || acknowledged) && (!isShown || hasGivenUp);

export function toSaved({
  id,
  channel,
  text,
  files,
  event,
  writer,
  route,
  state,
  editable,
  storage,
  holdUntil,
}: Entry): SavedMessage {
  const saved = state === 'holding' ? 'waiting' : state === 'sending' ? 'unknown' : state;
  const isTimed = holdUntil > 0 && (state === 'holding' || saved === 'unknown');
  return {
    id,
    channel,
    text,
    files,
    event,
    ...(writer && { writer }),
    state: saved,
    ...(route && { route }),
    ...(editable && { editable }),
    ...(storage && { storage }),
    ...(isTimed && { holdUntil }),
  };
}

/** All relays had asked for a pause, so it was sent to none. */
export const wasPaused = (error: unknown): boolean => error instanceof NoRelayReachedError && error.wasPaused;

export function stateAfter(error: unknown, mayBeOut: boolean): PendingState {
  if (mayBeOut) return 'unknown';
  if (error instanceof ConversationClosedError) return 'moved';
  if (error instanceof NotYetError || wasPaused(error)) return 'waiting';
  return error instanceof EventRejectedError && !error.mayBeOut ? 'refused' : 'unknown';
}
