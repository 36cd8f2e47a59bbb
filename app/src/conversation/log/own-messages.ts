import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import { type ChatMessage, isPlainMessage } from '../../../../lib/chat/message.ts';
import { indexMessages } from '../../../../lib/chat/message-index.ts';
import type { Delivery } from '../delivery/delivery-receipts.ts';
import type { ConversationDelivery } from '../delivery/follow-delivery.ts';

/** What the mark on a message depends on in all the others of its writer, drawn or not. */
export type OwnMessages = {
  /** The `key` of the newest. */
  readonly newest: string | undefined;
  /** Whoever has confirmed any of them. */
  readonly receivers: readonly Receiver[];
};

type Receiver = Pick<Delivery, 'participant' | 'agent'>;

/** Looks through a person's messages again only when these have changed, or what others have confirmed of them. */
export function createOwnMessages(participant: string, { delivered }: Pick<ConversationDelivery, 'delivered'>) {
  let said: readonly ChatMessage[] = [];
  let own: OwnMessages | null = null;

  function findReceivers(): readonly Receiver[] {
    const takenBack = new Set(said.map(({ retracts }) => retracts));
    const isAgent = new Map<string, boolean>();
    for (const message of said) {
      if (!isPlainMessage(message) || takenBack.has(message.id)) continue;
      for (const each of delivered(message.id)) {
        if (each.agent || !isAgent.has(each.participant)) isAgent.set(each.participant, each.agent);
      }
    }
    return Array.from(isAgent, ([receiver, agent]) => ({ participant: receiver, agent }));
  }

  return {
    in(messages: readonly ChatMessage[]): OwnMessages {
      const now = indexMessages(messages).byWriter.get(participant) ?? [];
      if (own && now === said) return own;
      said = now;
      const { entryOf } = buildConversation(messages);
      const newest = said.findLast((message) => entryOf(message)?.retracted === false);
      own = { newest: newest && entryOf(newest)?.key, receivers: findReceivers() };
      return own;
    },
    receiptsChanged(): void {
      own = null;
    },
  };
}
