import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import {
  areReceiptsOn,
  createReceiptSender,
  type ReceiptSender,
  type ReceiptSenderNeeds,
} from '../../conversation/delivery/receipt-sender.ts';
import type { DeviceStore } from '../../records/stores.ts';

export type ConfirmNeeds = Omit<ReceiptSenderNeeds, 'confirm' | 'isOn'> & {
  /** The settings of this device. */
  readonly settings: DeviceStore;
  /** Up to when the person has read, in whole seconds. All of that was confirmed while the room was on screen. */
  readonly readAt: Seconds;
};

/** Tells senders that their messages have reached this device, also while their room is not on screen. Gives the end. */
export function confirmArrivals(chat: ConversationLog, needs: ConfirmNeeds): () => void {
  const { settings, readAt, store, roomId, participant, clock, random } = needs;
  if (chat.readOnly) return () => {};
  const { confirm } = chat.receipts;
  let sender: ReceiptSender | null = null;
  let hasNews = false;
  function received(messages: readonly ChatMessage[]): void {
    sender ??= createReceiptSender({
      store,
      roomId,
      participant,
      clock,
      random,
      confirm,
      isOn: () => areReceiptsOn(settings),
    });
    sender.received(messages);
  }
  const endings = [
    chat.onArrival(() => {
      hasNews = true;
    }),
    chat.onChange((messages) => {
      // most rooms have nothing new, and each sender reads and writes a record
      if (hasNews || messages.some(({ sentAt }) => sentAt > readAt)) received(messages);
    }),
    chat.hidden.onChange(received),
  ];
  return () => {
    for (const end of endings) end();
    sender?.close();
  };
}
