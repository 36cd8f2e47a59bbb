import { type ControlOperation, parseControlMessage } from '../../chat/control-message.ts';
import type { ConversationLog } from '../../chat/conversation-log.ts';
import { type ChatMessage, messageKey, refOf } from '../../chat/message.ts';
import { runGuarded } from '../../flow/listeners.ts';

/** Messages that are older than this when the program begins to listen have been handled, or are over. */
export const LATEST_SECONDS = 10;

type ReadLog = Pick<ConversationLog, 'messages' | 'onChange'>;

/** Calls `read` once with each message, beginning with the existing ones. Returns a function that ends this. */
export function readEach(log: ReadLog, read: (message: ChatMessage) => void): () => void {
  const seen = new Set<string>();

  function readNew(): void {
    for (const message of log.messages()) {
      const key = messageKey(refOf(message));
      if (seen.has(key)) continue;
      seen.add(key);
      runGuarded(() => read(message), 'room agent');
    }
  }

  readNew();
  return log.onChange(readNew);
}

/** The same for control messages. Every member can send any of them, so the reader checks the sender's rights. */
export const readControl = (
  control: ReadLog,
  read: (operation: ControlOperation, said: ChatMessage) => void,
): (() => void) =>
  readEach(control, (message) => {
    const operation = parseControlMessage(message.text);
    if (operation) read(operation, message);
  });
