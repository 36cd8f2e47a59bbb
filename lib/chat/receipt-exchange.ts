import { nowSeconds, type Seconds } from '../flow/clock.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import type { ConversationContext } from './conversation-context.ts';
import type { Writer } from './conversation-writer.ts';
import { buildDeliveryReceipt, type DeliveryReceipt, openDeliveryReceipt } from './delivery-receipt.ts';

/** The devices in a conversation tell each other which messages have reached them. */
export type ReceiptExchange = {
  /**
   * Calls the listener with the receipts of other devices, beginning with those from `since`. Returns a function that ends
   * this.
   */
  follow(since: Seconds, listener: (receipt: DeliveryReceipt) => void): () => void;
  /** Confirms these messages to all members. `index` numbers the receipts of one second, from 0. */
  confirm(messageIds: readonly string[], createdAt: Seconds, index: number): Promise<void>;
};

export type ReceiptExchangeNeeds = {
  /** Null while nothing can be sent. */
  writer(): Writer | null;
  /** Called with each valid receipt, also with those of blocked people. */
  onReceipt(receipt: DeliveryReceipt): void;
  /** Whether the person is blocked or removed. */
  isLeftOut(participant: string): boolean;
};

const MOST_STORED = 1000;
const MOST_SEEN = 4000;

/** `move` is called when the room has another key. */
type Managed = ReceiptExchange & { move(): void; close(): void };

export function createReceiptExchange(context: ConversationContext, needs: ReceiptExchangeNeeds): Managed {
  const { transport, clock, streams, roomId, policy, expiresAt, signal } = context;
  const followers = new Set<{ readonly subscribe: () => void; readonly end: () => void }>();

  return {
    follow(since, listener) {
      const seen = new Set<string>();
      let unsubscribe = () => {};

      function subscribe(): void {
        unsubscribe();
        const filter = { ...streams.all(), kinds: [ROOM_EVENT_KINDS.DELIVERY_RECEIPT], since, limit: MOST_STORED };
        unsubscribe = transport.subscribe([filter], (event) => {
          const stream = streams.of(event);
          if (signal.aborted || !stream || seen.has(event.id)) return;
          seen.add(event.id);
          if (seen.size > MOST_SEEN) seen.delete(seen.values().next().value ?? '');
          // the transport has verified the event
          const verify = () => true;
          const receipt = openDeliveryReceipt(event, { roomId, stream, now: nowSeconds(clock), policy, verify });
          if (!receipt) return;
          needs.onReceipt(receipt);
          if (!needs.isLeftOut(receipt.participant)) listener(receipt);
        });
      }

      const follower = { subscribe, end: () => unsubscribe() };
      if (!signal.aborted) {
        followers.add(follower);
        subscribe();
      }
      return () => {
        followers.delete(follower);
        unsubscribe();
      };
    },
    async confirm(messageIds, createdAt, index) {
      const writer = signal.aborted ? null : needs.writer();
      if (!writer) throw new Error('this conversation takes no receipts now');
      if (policy?.quiet) throw new Error('quiet rooms send no delivery receipts');
      const { credential, deviceSk, proof } = writer;
      // sealed with the present key, also for earlier messages, so that removed members do not learn who continues to read
      const stream = streams.current;
      const sealing = { roomId, stream, deviceSk, credential, proof, createdAt, index, expiresAt };
      await transport.publish(buildDeliveryReceipt(messageIds, sealing));
    },
    move() {
      for (const { subscribe } of followers) subscribe();
    },
    close() {
      for (const { end } of followers) end();
      followers.clear();
    },
  };
}
