import { type ControlOperation, parseControlMessage } from '../../chat/control-message.ts';
import type { ConversationLog } from '../../chat/conversation-log.ts';
import { type ChatMessage, messageKey, refOf } from '../../chat/message.ts';
import { runGuarded } from '../../flow/listeners.ts';

/** What was said longer before the program began to listen has been done, or is over. */
export const LATEST_SECONDS = 10;

type ReadLog = Pick<ConversationLog, 'messages' | 'onChange'>;

/** Hands on each message once, those that are there first. Gives the end of that. */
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

/** The same for what programs tell each other. Anybody in the room can say anything: the reader checks who has the right. */
export const readControl = (
  control: ReadLog,
  read: (operation: ControlOperation, said: ChatMessage) => void,
): (() => void) =>
  readEach(control, (message) => {
    const operation = parseControlMessage(message.text);
    if (operation) read(operation, message);
  });
