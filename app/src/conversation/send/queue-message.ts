import type { PreparedMessage } from '../../../../lib/chat/conversation-writer.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { WaitingFiles } from '../../files/group-storage/waiting-files.ts';
import type { Conversation } from '../conversation.ts';
import type { Outbox } from '../outbox/outbox.ts';
import type { Renew } from '../outbox/pending-message.ts';
import { heldFilesOf } from './held-files.ts';

export type QueueNeeds = {
  readonly conversation: Pick<Conversation, 'name' | 'isKept'>;
  readonly outbox: Pick<Outbox, 'add'>;
  readonly renew: Renew;
  readonly waiting: WaitingFiles;
};

export type QueueOptions = {
  /** The person may take it back into the message box. */
  readonly editable?: boolean;
  readonly holdSeconds?: Seconds;
};

export type QueueMessage = (prepared: PreparedMessage, options?: QueueOptions) => Promise<void>;

/** Hands a message of the conversation to the outbox. Resolves once it is kept there. */
export const createMessageQueue =
  ({ conversation, outbox, renew, waiting }: QueueNeeds): QueueMessage =>
  async ({ message, event, publish }, { editable, holdSeconds = 0 } = {}) => {
    const { id, text, attachments = [] } = message;
    const files = attachments.map(({ name }) => name ?? 'Encrypted file');
    const { name: channel, isKept } = conversation;
    const storage = attachments.some(({ sha256 }) => waiting.reason(sha256));
    const way = { publish: () => publish(), isKept, renew, held: storage ? heldFilesOf(message, waiting) : undefined };
    const queued = {
      id,
      channel,
      text,
      files,
      event,
      writer: message.participant,
      ...way,
      durable: true,
      storage,
      // nobody else has its files: whoever takes it back must get them
      editable: editable || (storage && !message.replaces),
    };
    await outbox.add(queued, holdSeconds * 1000);
  };
