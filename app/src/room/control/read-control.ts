import type { ControlOperation, OperationOf } from '../../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { readControl } from '../../../../lib/session/agent/read-control.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/**
 * One reader for each operation that this device acts on. Any member can send any operation: the reader checks who has the
 * right.
 */
export type ControlReaders = {
  readonly [Op in ControlOperation['op']]?: (operation: OperationOf<Op>, said: ControlMessage) => void;
};

/** Who said it, and when. */
export type ControlMessage = Pick<ChatMessage, 'participant' | 'sentAt'>;

type Read = (operation: ControlOperation, said: ControlMessage) => void;

/** Hands on what programs tell each other in the room beside its conversations. Each message counts once. */
export function readControlMessages(room: Pick<OpenRoom, 'session' | 'onClose'>, readers: ControlReaders): void {
  const control = room.session.channel(CONTROL_CHANNEL);
  const stop = readControl(control, (operation, said) => {
    const read = readers[operation.op] as Read | undefined;
    read?.(operation, said);
  });
  room.onClose(stop);
}
