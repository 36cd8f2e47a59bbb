import type { ConversationLog } from '../../chat/conversation-log.ts';
import { type Clock, nowSeconds, pause } from '../../flow/clock.ts';
import { LATEST_SECONDS, readControl } from '../agent/read-control.ts';

export type OrdersNeeds = {
  readonly control: Pick<ConversationLog, 'messages' | 'onChange'>;
  readonly clock: Clock;
  /** The keeper's own key in the room. */
  readonly self: string;
  isHere(): boolean;
  /** Whether a participant may decide for the keeper. */
  mayDecide(participant: string): boolean;
  remove(participant: string, by: string): Promise<void>;
  closeRoom(by: string): Promise<void>;
  openChannel(name: string, isOpen: boolean): void;
  /** A new member has come who may not have the lists. */
  announce(): void;
};

/**
 * An order to remove a member is still carried out after this time, because the program may have been the only one that could
 * do it.
 */
const LATEST_REMOVAL_SECONDS = 24 * 60 * 60;
const ORDER_TRIES = 60;
const ORDER_AGAIN_MS = 10_000;

/** Carries out the orders of people who may decide for the room's keeper. Returns a function that ends this. */
export function hearOrders(needs: OrdersNeeds): () => void {
  const { control, clock, self, isHere, mayDecide } = needs;
  const startedAt = nowSeconds(clock);

  /** Relays may be out of reach for a moment, and admins do not repeat their orders. */
  async function obey(order: () => Promise<void>): Promise<void> {
    for (let tries = 1; isHere(); tries++) {
      try {
        return await order();
      } catch (error) {
        console.warn('room agent: an order could not be carried out:', error);
        if (tries === ORDER_TRIES) return;
        await pause(clock, ORDER_AGAIN_MS);
      }
    }
  }

  return readControl(control, (operation, { participant: by, sentAt }) => {
    const latest = operation.op === 'remove' ? LATEST_REMOVAL_SECONDS : LATEST_SECONDS;
    if (by === self || sentAt < startedAt - latest || !isHere()) return;
    if (operation.op === 'catalogue?') needs.announce();
    else if (!mayDecide(by)) return;
    else if (operation.op === 'channel') needs.openChannel(operation.name, operation.open);
    else if (operation.op === 'close') void obey(() => needs.closeRoom(by));
    else if (operation.op === 'remove' && operation.participant !== self) {
      void obey(() => needs.remove(operation.participant, by));
    }
  });
}
