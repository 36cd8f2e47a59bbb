/*
 * Wires one joined room to the screen elements that rooms share: bar, log, composer, outbox list
 * and search. `createRoomScreen` takes what outlasts a room, and the function it returns builds
 * the rest for each room shown. Messages go from the composer through the send flow into the queue
 * and outbox, and leave the outbox once the chat holds them. Changes in session, chat, connection
 * and title come back as redraws. What has to end with the room is registered with `room.onClose`,
 * and late callbacks ask `room.current()` before they touch the shared elements.
 */
import type { Clock } from '../../../lib/flow/clock.ts';
import { everybodyIn } from '../../../lib/session/people-view.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { Composer } from '../conversation/composer/composer.ts';
import { openRoomDraft } from '../conversation/composer/room-draft.ts';
import type { DeliveryChecks } from '../conversation/delivery/delivery-checks.ts';
import { followDelivery } from '../conversation/delivery/room-delivery.ts';
import { copyText } from '../conversation/log/copy-text.ts';
import { labelPeople } from '../conversation/log/person-label.ts';
import type { createLogScreen } from '../conversation/log/show-log.ts';
import { createRoomNotes } from '../conversation/notes/room-notes.ts';
import type { PendingMessageStore } from '../conversation/outbox/pending-message-store.ts';
import { createOutboxDisplay } from '../conversation/outbox/show-outbox.ts';
import type { SearchDialog } from '../conversation/search/conversation-search-dialog.tsx';
import { createEditPending } from '../conversation/send/edit-pending.ts';
import { createMessageActions } from '../conversation/send/message-actions.ts';
import { othersIn } from '../conversation/send/others-in.ts';
import { MAIN_CONVERSATION } from '../conversation/send/own-message.ts';
import { createMessageQueue } from '../conversation/send/queue-message.ts';
import { messageRenewer } from '../conversation/send/renew-message.ts';
import { restoreOutbox } from '../conversation/send/restore-outbox.ts';
import { readSendDelay } from '../conversation/send/send-delay.ts';
import { sendFailureMessage } from '../conversation/send/send-failure.ts';
import { createSendFlow } from '../conversation/send/send-message.ts';
import type { PageFiles } from '../files/page-files.ts';
import { createReceivedFile } from '../files/received/received-file.ts';
import { createReceivedFiles } from '../files/received/received-files.ts';
import type { JoinedRoom, RoomContext } from '../open/room-context.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import type { Status } from '../shell/status-line.ts';
import { drawRoomBar } from './bar/bar-view.tsx';
import { whoLine } from './bar/who-line.ts';
import { followRoomName } from './follow-room-name.ts';

/**
 * These outlast a single room, so a room must undo on closing what it has put into them.
 */
export type RoomScreenNeeds = PageFiles & {
  readonly bar: HTMLElement;
  readonly outboxElement: HTMLElement;
  readonly showLog: ReturnType<typeof createLogScreen>;
  readonly composer: Composer;
  readonly outbox: PendingMessageStore;
  readonly checks: DeliveryChecks;
  readonly search: SearchDialog;
  readonly store: DeviceStore;
  /** Those of whoever acts here. */
  records(): PersonStore;
  /**
   * Passed in and not read from the system, so that outbox display, delivery and notes go by the
   * same time.
   */
  readonly clock: Clock;
  readonly dialogs: DialogQueue;
  showStatus(status: Status): void;
  /** Takes the room off the screen. */
  leave(): void;
  invite(): void;
  showDetails(room: RoomContext): void;
};

const ARRIVED_UNSAVED = 'The message arrived, but this browser could not save its outbox state.';

/** Puts a joined room on screen. The one file that knows what happens in a room and how it is drawn. */
export function createRoomScreen(needs: RoomScreenNeeds) {
  const { composer, outbox, clock, showStatus } = needs;

  // Runs once for each room that is shown. The order counts: later pieces take earlier ones as
  // arguments, and the first drawing comes after the listeners are in place.
  return function showRoom(room: RoomContext, joined: JoinedRoom): void {
    const { session, transport } = joined;
    const { roomId, chat } = session;
    const draft = composer.draft(roomId);
    const renew = messageRenewer({ room, showStatus });
    // Takes `renew` from the line above, the same one that `restoreOutbox` gets at the end, so new
    // and restored messages are renewed in the same way.
    const queueMessage = createMessageQueue({ room, outbox, renew });
    // A function, so that a changed setting counts for the next message without opening the room
    // again.
    const sendDelay = () => readSendDelay(needs.store);
    const confirm = (question: Parameters<DialogQueue['confirmInRoom']>[1]) =>
      needs.dialogs.confirmInRoom(room, question);
    const editPending = createEditPending({ room, draft, outbox, confirm, showStatus });

    // Worked out afresh at each call from the present participants and the messages, so that
    // somebody who wrote and has left still gets a label.
    const labels = () => labelPeople(everybodyIn(session.participants(), chat.messages()));
    const nameOf = (participant: string, said?: string) => labels()(participant, said);

    const drawBar = () => {
      // The bar is shared between rooms: a late notice from this one must not draw over the next.
      if (!room.current()) return;
      const who = transport.connected
        ? whoLine(MAIN_CONVERSATION, session.participants())
        : 'Connecting to the room’s relays…';
      drawRoomBar(
        needs.bar,
        { title: room.title, who },
        { ...needs, search: needs.search.open, details: () => needs.showDetails(room) },
      );
    };

    const showOutbox = createOutboxDisplay({
      ...{ outbox, clock, showStatus, edit: editPending },
      element: needs.outboxElement,
      // Null once another room is on screen, so the list does not take this one for the active
      // room.
      activeRoom: () => (room.current() ? roomId : null),
    });

    /** What stands in the conversation has left for good. */
    async function settleArrived(): Promise<void> {
      // Ids that still wait in the outbox. With m1 and m2 waiting and m1 now in the chat under
      // this person's key, only m1 is reported as arrived and m2 stays.
      const unsent = new Set(outbox.messages(roomId).map(({ id }) => id));
      // The writer is compared as well as the id, so a message from somebody else with the same id
      // cannot clear a waiting one.
      const own = chat
        .messages()
        .filter(({ id, participant }) => unsent.has(id) && participant === session.participant);
      // Most chat changes settle nothing; returning here spares the outbox a needless call.
      if (own.length === 0) return;
      try {
        await outbox.arrived(own.map(({ id }) => id));
      } catch (error) {
        // The message itself has arrived, so a failed save is no failure to send. It is logged in
        // any case, and shown only while this room is on screen.
        console.warn('The outbox could not be saved:', error);
        if (room.current()) showStatus({ kind: 'problem', text: ARRIVED_UNSAVED });
      }
    }

    const actions = createMessageActions({ room, draft, queueMessage, nameOf, confirm, showStatus });
    const copy = (text: string) => void copyText(needs.bar.ownerDocument, text).then(showStatus);

    const received = createReceivedFiles((sent, onChange) =>
      createReceivedFile({ ...needs.receivedFiles, confirm, copy }, sent, onChange),
    );
    room.onClose(received.close);

    // Taken once and used for delivery, room name and draft alike, so they write to the records of
    // the same person while the room is open.
    const records = needs.records();
    const delivery = followDelivery({
      ...{ session, records, clock, checks: needs.checks },
      policy: room.access?.policy ?? null,
      settings: needs.store,
      // Lets delivery tell a message that still waits here from one that has gone out.
      isUnsent: (messageId) => outbox.messages(roomId).some(({ id }) => id === messageId),
      random: Math.random,
    });
    room.onClose(delivery.close);
    const deliveryActions = {
      explain: (text: string) => showStatus({ kind: 'done', text }),
      // Retrying takes time, so a failure is shown only if the person is still in this room.
      sendAgain: (messageId: string) =>
        void delivery
          .retry(messageId)
          .catch((error) => room.current() && showStatus({ kind: 'problem', text: sendFailureMessage(error) })),
    };
    const notes = createRoomNotes({ session, transport, clock, startedHere: room.access?.startedHere ?? false });
    room.onClose(notes.close);
    // In a read-only chat the rows get no message actions, while copying, receiving files and the
    // delivery actions remain.
    const message = chat.readOnly ? null : actions;
    const rowActions = { message, copy, receive: received.receive, delivery: deliveryActions };
    const log = needs.showLog({ session, transport, delivery, notes }, rowActions);
    room.onClose(log.close);
    // What the search may use of this room. `labels` is passed as a function, so names are current
    // whenever the search asks.
    const searched = {
      ...{ participant: session.participant, chat, labels, jumpTo: log.jumpTo },
      // its people may rename it
      get title() {
        return room.title;
      },
    };
    room.onClose(needs.search.follow(searched));
    // Each change of the chat may bring one of the person's own messages, so the outbox is
    // compared every time.
    room.onClose(chat.onChange(() => void settleArrived()));
    room.onClose(session.onChange(drawBar));
    room.on('title', drawBar);
    room.onClose(followRoomName({ room, session, records, clock, random: Math.random }));
    // The line under the title depends on the connection, so the bar is drawn again, and the
    // outbox is woken because waiting messages may now be able to leave.
    room.onClose(
      transport.onConnection(() => {
        drawBar();
        outbox.wake();
      }),
    );
    room.on('unsent', showOutbox);
    // registered last, so it clears the list before anything else is on screen
    room.onClose(showOutbox);

    // Needs the draft, and must come before the send flow and the composer, which both work with
    // these files.
    const files = needs.attachToRoom(room, joined, draft);
    const submit = createSendFlow({ room, draft, files, queueMessage, showStatus, sendDelay });
    const store = openRoomDraft({ records, clock }, session);
    // Falls back to focusing the latest message in the log if there was none to edit.
    const editLatest = () => actions.editLatest() || log.focusLatest();
    composer.show(roomId, { submit, editLatest, files, store, others: () => othersIn(session) });
    // Listeners tell only of changes, so the state at the start has to be drawn by hand, here and
    // for the outbox.
    drawBar();
    showOutbox();
    // Settles once more after restoring: a restored message may already stand in the conversation,
    // and no further chat change need come to reveal it.
    void restoreOutbox({ room, outbox, renew, showStatus }).then(settleArrived);
  };
}
