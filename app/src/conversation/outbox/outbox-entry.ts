import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import { EventRejectedError } from '../../../../lib/nostr/relay-publisher.ts';
import { NotYetError, type PendingMessage, type PendingRecord, type PendingState } from './pending-message.ts';
import type { SavedMessage } from './saved-messages.ts';

/** A message inside the outbox. Everybody else sees it as a `PendingRecord`. */
export type Entry = { -readonly [Key in keyof PendingRecord]: PendingRecord[Key] } & {
  /** A restored message has none until it is resumed. */
  publish: PendingMessage['publish'] | null;
  /** Failures, and answers of "not yet", since the person last asked. */
  failures: number;
  waits: number;
  stopTimer: () => void;
};

export const createEntry = (
  message: Omit<PendingMessage, 'publish'> & Pick<Entry, 'publish'>,
  state: PendingState,
  holdUntil = 0,
): Entry => ({
  ...message,
  ...{ state, holdUntil, retryAt: null, reason: null, acknowledged: false, renewing: false },
  ...{ failures: 0, waits: 0, stopTimer() {} },
});

export const restoreEntry = ({ state, holdUntil, ...message }: SavedMessage): Entry =>
  createEntry({ ...message, durable: true, publish: null }, holdUntil ? 'holding' : state, holdUntil);

export const isSaved = ({ durable, acknowledged }: Entry): boolean => durable && !acknowledged;

export function toSaved({ id, channel, text, files, event, state, editable, holdUntil }: Entry): SavedMessage {
  const held = state === 'holding';
  return {
    ...{ id, channel, text, files, event },
    state: held ? 'waiting' : state === 'sending' ? 'unknown' : state,
    ...(editable && { editable }),
    ...(held && { holdUntil }),
  };
}

export function stateAfter(error: unknown): PendingState {
  if (error instanceof ConversationClosedError) return 'moved';
  if (error instanceof NotYetError) return 'waiting';
  return error instanceof EventRejectedError ? 'refused' : 'unknown';
}
