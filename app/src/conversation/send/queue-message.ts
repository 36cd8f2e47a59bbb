import type { PreparedMessage } from '../../../../lib/chat/conversation-log.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { Renew } from '../outbox/pending-message.ts';
import type { PendingMessageStore } from '../outbox/pending-message-store.ts';
import { MAIN_CONVERSATION } from './own-message.ts';

export type QueueNeeds = {
  readonly room: RoomContext;
  readonly outbox: PendingMessageStore;
  readonly renew: Renew;
};

export type QueueOptions = {
  /** The person may take it back into the message box. */
  readonly editable?: boolean;
  readonly holdSeconds?: number;
};

export type QueueMessage = (prepared: PreparedMessage, options?: QueueOptions) => Promise<void>;

/** Hands a message of the room's own conversation to the outbox. Resolves once it is kept there. */
export const createMessageQueue =
  ({ room, outbox, renew }: QueueNeeds): QueueMessage =>
  async (prepared, { editable, holdSeconds = 0 } = {}) => {
    if (!room.joined) throw new Error('Open a room to send a message.');
    const { roomId } = room.joined.session;
    const { message, event } = prepared;
    const { id, text, attachments = [] } = message;
    const files = attachments.map(({ name }) => name ?? 'Encrypted file');
    const publish = () => prepared.publish();
    await outbox.add(
      { id, roomId, channel: MAIN_CONVERSATION, text, files, event, publish, durable: true, renew, editable },
      holdSeconds * 1000,
    );
  };
