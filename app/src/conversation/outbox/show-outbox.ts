import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Status } from '../../shell/status-line.ts';
import { type OutboxAction, outboxRows } from './outbox-model.ts';
import { drawOutbox } from './outbox-view.tsx';
import type { PendingMessageStore } from './pending-message-store.ts';

export type ShowOutboxNeeds = {
  readonly element: HTMLElement;
  readonly outbox: PendingMessageStore;
  readonly clock: Clock;
  /** The room on screen. */
  readonly activeRoom: () => string | null;
  /** Puts an unsent message back into the message box. */
  readonly edit: (id: string) => Promise<void>;
  readonly showStatus: (status: Status) => void;
};

/** Gives what redraws the room's unsent messages. While a hold runs, it counts down by itself. */
export function createOutboxDisplay({ element, outbox, clock, activeRoom, edit, showStatus }: ShowOutboxNeeds) {
  let stopCountdown = () => {};

  const actions: Readonly<Record<OutboxAction, (id: string) => Promise<unknown>>> = {
    undo: edit,
    edit,
    retry: outbox.retry,
    delete: outbox.discard,
  };

  function act(action: OutboxAction, id: string): void {
    actions[action](id).catch((error) => showStatus({ kind: 'problem', text: error.message }));
  }

  return function showOutbox(): void {
    const roomId = activeRoom();
    const records = roomId ? outbox.messages(roomId) : [];
    drawOutbox(element, outboxRows(records, clock.nowMs()), act);
    stopCountdown();
    if (records.some(({ state }) => state === 'holding')) stopCountdown = clock.later(showOutbox, 1000);
  };
}
