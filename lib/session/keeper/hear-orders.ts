import type { ConversationLog } from '../../chat/conversation-log.ts';
import { type Clock, nowSeconds, pause } from '../../flow/clock.ts';
import { LATEST_SECONDS, readControl } from '../agent/read-control.ts';

export type OrdersNeeds = {
  readonly control: Pick<ConversationLog, 'messages' | 'onChange'>;
  readonly clock: Clock;
  /** The keeper's own name in the room. */
  readonly self: string;
  isHere(): boolean;
  /** Whether somebody may decide for the keeper. */
  mayDecide(participant: string): boolean;
  remove(participant: string, by: string): Promise<void>;
  closeRoom(by: string): Promise<void>;
  openChannel(name: string, isOpen: boolean): void;
  /** Somebody has come who may not know the lists. */
  announce(): void;
};

/** Nobody else may have been there to remove them, while the program did not run. */
const LATEST_REMOVAL_SECONDS = 24 * 60 * 60;
const ORDER_TRIES = 60;
const ORDER_AGAIN_MS = 10_000;

/** Does what those ask for in the room who may decide for its keeper. Gives the end of that. */
export function hearOrders(needs: OrdersNeeds): () => void {
  const { control, clock, self, isHere, mayDecide } = needs;
  const startedAt = nowSeconds(clock);

  /** Relays may be out of reach just now, and nobody says it twice. */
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
