import type { Clock } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import type { DeviceStore, PersonStore } from '../../records/stores.ts';
import type { Conversation } from '../conversation.ts';
import type { CheckState, DeliveryChecks } from './delivery-checks.ts';
import type { Delivery, DeliveryReceipts } from './delivery-receipts.ts';
import { areReceiptsOn, createReceiptSender } from './receipt-sender.ts';

/** What is known of this person's messages in one conversation. */
export interface ConversationDelivery {
  /** Who belongs to the room, where its link says so. */
  readonly members: readonly string[] | null;
  /** Its people have chosen that nothing tells when they read. */
  readonly isQuiet: boolean;
  /** What became of a message on the relays. Null when it was sent on an earlier visit, and is settled since. */
  stateOf(messageId: string): CheckState | null;
  delivered(messageId: string): readonly Delivery[];
  retry(messageId: string): Promise<void>;
  onChange(listener: () => void): () => void;
}

export type FollowDeliveryNeeds = {
  readonly conversation: Conversation;
  readonly roomId: string;
  readonly policy: RoomPolicy | null;
  /** These two are the room's: all its conversations share them. */
  readonly checks: DeliveryChecks;
  readonly receipts: DeliveryReceipts;
  /** Whether the outbox still has the message in hand. */
  isUnsent(messageId: string): boolean;
  /** Settings of this device. */
  readonly settings: DeviceStore;
  /** The records of the person who is in the room. */
  readonly records: PersonStore;
  readonly clock: Clock;
  random(): number;
};

/** Ends with the conversation. */
export function followDelivery(needs: FollowDeliveryNeeds): ConversationDelivery {
  const { conversation, roomId, policy, checks, receipts, settings, clock, random } = needs;
  const { log, me, life } = conversation;
  const isQuiet = policy?.quiet ?? false;
  const changes = createListeners();
  const sender = createReceiptSender({
    store: needs.records,
    roomId,
    participant: me,
    clock,
    random,
    confirm: log.receipts.confirm,
    isOn: () => !isQuiet && !log.readOnly && areReceiptsOn(settings),
  });

  function take(): void {
    const messages = log.messages();
    receipts.own(messages.filter(({ participant }) => participant === me));
    sender.received(messages);
  }

  for (const end of [
    sender.close,
    checks.onChange(changes.tell),
    receipts.onChange(changes.tell),
    log.onChange(take),
    log.hidden.onChange(sender.received),
  ]) {
    life.onClose(end);
  }
  take();
  sender.received(log.hidden.list);
  void log.firstAnswer.then(() => {
    if (!life.current() || isQuiet) return;
    take();
    life.onClose(log.receipts.follow(receipts.since(), receipts.receipt));
  });

  return {
    members: policy?.members ?? null,
    isQuiet,
    stateOf(messageId) {
      const state = checks.stateOf(messageId) ?? (needs.isUnsent(messageId) ? 'checking' : null);
      return state && isQuiet ? 'sent' : state;
    },
    delivered: (messageId) => (isQuiet ? [] : receipts.delivered(messageId)),
    retry: checks.retry,
    onChange: changes.add,
  };
}
