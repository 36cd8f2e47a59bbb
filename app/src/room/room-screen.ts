import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { PendingMessageStore } from '../chat/outbox/pending-message-store.ts';
import { createOutboxDisplay } from '../chat/outbox/show-outbox.ts';
import type { Status } from '../shell/status-line.ts';
import type { DialogQueue } from '../ui/dialog-queue.ts';
import { drawRoomBar } from './bar/bar-view.tsx';
import { whoLine } from './bar/who-line.ts';
import type { Composer } from './composer/composer.ts';
import type { createLogScreen } from './log/show-log.ts';
import { createEditPending } from './send/edit-pending.ts';
import { MAIN_CONVERSATION } from './send/own-message.ts';
import { createMessageQueue } from './send/queue-message.ts';
import { messageRenewer } from './send/renew-message.ts';
import { restoreOutbox } from './send/restore-outbox.ts';
import { readSendDelay } from './send/send-delay.ts';
import { createSendFlow } from './send/send-message.ts';
import type { JoinedRoom, RoomContext } from './state/room-context.ts';

export type RoomScreenNeeds = {
  readonly bar: HTMLElement;
  readonly outboxElement: HTMLElement;
  readonly showLog: ReturnType<typeof createLogScreen>;
  readonly composer: Composer;
  readonly outbox: PendingMessageStore;
  readonly store: KeyValueStore;
  readonly clock: Clock;
  readonly dialogs: DialogQueue;
  showStatus(status: Status): void;
  /** Takes the room off the screen. */
  leave(): void;
  invite(): void;
};

const ARRIVED_UNSAVED = 'The message arrived, but this browser could not save its outbox state.';

/** Puts a joined room on screen. The one file that knows what happens in a room and how it is drawn. */
export function createRoomScreen(needs: RoomScreenNeeds) {
  const { composer, outbox, clock, showStatus } = needs;

  return function showRoom(room: RoomContext, { session, transport }: JoinedRoom): void {
    const { roomId, chat } = session;
    const draft = composer.draft(roomId);
    const renew = messageRenewer({ room, showStatus });
    const queueMessage = createMessageQueue({ room, outbox, renew });
    const sendDelay = () => readSendDelay(needs.store);
    const confirm = (question: Parameters<DialogQueue['confirmInRoom']>[1]) =>
      needs.dialogs.confirmInRoom(room, question);
    const editPending = createEditPending({ draft, outbox, confirm, showStatus });

    const drawBar = () => {
      if (!room.current()) return;
      const who = transport.connected
        ? whoLine(MAIN_CONVERSATION, session.participants().length)
        : 'Connecting to the room’s relays…';
      drawRoomBar(needs.bar, { title: room.title, who }, needs);
    };

    const showOutbox = createOutboxDisplay({
      ...{ outbox, clock, showStatus, edit: editPending },
      element: needs.outboxElement,
      activeRoom: () => (room.current() ? roomId : null),
    });

    /** What stands in the conversation has left for good. */
    async function settleArrived(): Promise<void> {
      const unsent = new Set(outbox.messages(roomId).map(({ id }) => id));
      const own = chat
        .messages()
        .filter(({ id, participant }) => unsent.has(id) && participant === session.participant);
      if (own.length === 0) return;
      try {
        await outbox.arrived(own.map(({ id }) => id));
      } catch (error) {
        console.warn('The outbox could not be saved:', error);
        if (room.current()) showStatus({ kind: 'problem', text: ARRIVED_UNSAVED });
      }
    }

    room.onClose(needs.showLog(session, transport));
    room.onClose(chat.onChange(() => void settleArrived()));
    room.onClose(session.onChange(drawBar));
    room.onClose(
      transport.onConnection(() => {
        drawBar();
        outbox.wake();
      }),
    );
    room.on('unsent', showOutbox);
    // registered last, so it clears the list before anything else is on screen
    room.onClose(showOutbox);

    composer.show(roomId, createSendFlow({ room, draft, queueMessage, showStatus, sendDelay }));
    drawBar();
    showOutbox();
    void restoreOutbox({ room, outbox, renew, showStatus }).then(settleArrived);
  };
}
