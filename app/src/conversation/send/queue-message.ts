import type { PreparedMessage } from '../../../../lib/chat/conversation-log.ts';
import type { Conversation } from '../conversation.ts';
import type { Outbox } from '../outbox/outbox.ts';
import type { Renew } from '../outbox/pending-message.ts';

export type QueueNeeds = {
  readonly conversation: Pick<Conversation, 'name' | 'isKept'>;
  readonly outbox: Pick<Outbox, 'add'>;
  readonly renew: Renew;
};

export type QueueOptions = {
  /** The person may take it back into the message box. */
  readonly editable?: boolean;
  readonly holdSeconds?: number;
};

export type QueueMessage = (prepared: PreparedMessage, options?: QueueOptions) => Promise<void>;

/** Hands a message of the conversation to the outbox. Resolves once it is kept there. */
export const createMessageQueue =
  ({ conversation, outbox, renew }: QueueNeeds): QueueMessage =>
  async ({ message, event, publish }, { editable, holdSeconds = 0 } = {}) => {
    const { id, text, attachments = [] } = message;
    const files = attachments.map(({ name }) => name ?? 'Encrypted file');
    const { name: channel, isKept } = conversation;
    const way = { publish: () => publish(), isKept, renew };
    const queued = { id, channel, text, files, event, ...way, durable: true, editable };
    await outbox.add(queued, holdSeconds * 1000);
  };
