import { messageSendOptions } from '../../../../lib/chat/compose-message.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Conversation } from '../conversation.ts';
import type { Renew } from '../outbox/pending-message.ts';
import { readOwnMessage } from './own-message.ts';
import { withAccess } from './send-access.ts';
import { sendFailureMessage } from './send-failure.ts';

export type RenewNeeds = { readonly conversation: Conversation; say(status: Status): void };

const UNREADABLE = 'This message cannot be sent again from here. Copy it into the conversation to send it.';

/** Makes a message anew that cannot be sent as it is: the same words, written now. */
export const messageRenewer =
  ({ conversation, say }: RenewNeeds): Renew =>
  async (record) => {
    const { log, life } = conversation;
    if (!life.current()) return undefined;
    const message = readOwnMessage(conversation, record);
    const options = message && messageSendOptions(message);
    if (!options) {
      say({ kind: 'problem', text: UNREADABLE });
      return undefined;
    }
    try {
      const prepared = await withAccess(conversation, () => log.prepare(message.text, options), say);
      if (!life.current()) return undefined;
      const { id, text } = prepared.message;
      return { id, text, files: record.files, event: prepared.event, publish: () => prepared.publish() };
    } catch (error) {
      say({ kind: 'problem', text: sendFailureMessage(error) });
      return undefined;
    }
  };
