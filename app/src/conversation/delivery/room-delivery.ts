import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import type { DeviceStore, PersonStore } from '../../records/stores.ts';
import type { CheckState, DeliveryChecks } from './delivery-checks.ts';
import { createDeliveryReceipts, type Delivery } from './delivery-receipts.ts';
import { areReceiptsOn, createReceiptSender } from './receipt-sender.ts';

/** What is known of this person's messages in the room on screen. */
export interface RoomDelivery {
  /** Who belongs to the room, where its link says so. */
  readonly members: readonly string[] | null;
  /** Its people have chosen that nothing tells when they read. */
  readonly isQuiet: boolean;
  /** What became of a message on the relays. */
  stateOf(messageId: string): CheckState;
  delivered(messageId: string): readonly Delivery[];
  retry(messageId: string): Promise<void>;
  onChange(listener: () => void): () => void;
  close(): void;
}

export type RoomDeliveryNeeds = {
  readonly session: { readonly roomId: string; readonly participant: string; readonly chat: ConversationLog };
  readonly policy: RoomPolicy | null;
  readonly checks: DeliveryChecks;
  /** Whether a message waits for its first relay. Another window or a quick relay may show it before. */
  readonly isUnsent: (messageId: string) => boolean;
  /** Settings of this device. */
  readonly settings: DeviceStore;
  /** Of whoever is in the room. */
  readonly records: PersonStore;
  readonly clock: Clock;
  readonly random: () => number;
};

export function followDelivery(needs: RoomDeliveryNeeds): RoomDelivery {
  const { session, policy, checks, settings, clock, random } = needs;
  const { roomId, participant, chat } = session;
  const isQuiet = policy?.quiet ?? false;
  const listeners = new Set<() => void>();
  const changed = () => {
    for (const listener of listeners) listener();
  };
  const own = { store: needs.records, roomId, participant, clock };
  const receipts = createDeliveryReceipts({ ...own, onChange: changed });
  const sender = createReceiptSender({
    ...{ ...own, random, confirm: chat.receipts.confirm },
    isOn: () => !isQuiet && !chat.readOnly && areReceiptsOn(settings),
  });
  const endings = [receipts.close, sender.close, checks.onChange(changed), checks.clear];

  function take(): void {
    const messages = chat.messages();
    receipts.own(messages.filter((message) => message.participant === participant));
    sender.received(messages);
  }

  endings.push(chat.onChange(take));
  take();
  void chat.firstAnswer.then(() => {
    if (endings.length === 0 || isQuiet) return;
    take();
    endings.push(chat.receipts.follow(receipts.since(), receipts.receipt));
  });

  return {
    members: policy?.members ?? null,
    isQuiet,
    stateOf(messageId) {
      if (isQuiet) return 'sent';
      // what was not sent on this visit has come from a relay
      return checks.stateOf(messageId) ?? (needs.isUnsent(messageId) ? 'checking' : 'sent');
    },
    delivered: (messageId) => (isQuiet ? [] : receipts.delivered(messageId)),
    retry: checks.retry,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    close() {
      for (const end of endings.splice(0)) end();
    },
  };
}
