import { type ControlOperation, type OperationOf, parseControlMessage } from '../../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { type ChatMessage, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { runGuarded } from '../../../../lib/flow/listeners.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** One for each operation that somebody here acts on. Anybody in the room can send any: the reader checks who has the right. */
export type ControlReaders = {
  readonly [Op in ControlOperation['op']]?: (operation: OperationOf<Op>, said: ControlMessage) => void;
};

/** Who said it, and when, in whole seconds. */
export type ControlMessage = Pick<ChatMessage, 'participant' | 'sentAt'>;

type Read = (operation: ControlOperation, said: ControlMessage) => void;

/** Hands on what programs tell each other in the room beside its conversations. Each message counts once. */
export function readControlMessages(room: Pick<OpenRoom, 'session' | 'onClose'>, readers: ControlReaders): void {
  const log = room.session.channel(CONTROL_CHANNEL);
  const seen = new Set<string>();

  function readNew(): void {
    for (const message of log.messages()) {
      const key = messageKey(refOf(message));
      if (seen.has(key)) continue;
      seen.add(key);
      const operation = parseControlMessage(message.text);
      const read = operation && (readers[operation.op] as Read | undefined);
      if (read) runGuarded(() => read(operation, message), 'control channel');
    }
  }

  readNew();
  room.onClose(log.onChange(readNew));
}
