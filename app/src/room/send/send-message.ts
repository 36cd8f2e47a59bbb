import type { PreparedMessage } from '../../../../lib/chat/conversation-log.ts';
import type { Status } from '../../shell/status-line.ts';
import type { RoomContext } from '../state/room-context.ts';
import type { MessageDraft } from './message-draft.ts';
import { messageText, textProblem } from './message-text.ts';
import type { QueueMessage } from './queue-message.ts';
import { withRoomAccess } from './room-access.ts';
import { SIGNER_SLOW, sendFailureMessage } from './send-failure.ts';

/*
 * One message, from the Send button to the screen:
 *
 *   send-message.ts                      reads the draft; stops when there is nothing to send, or it is being sent
 *   message-text.ts                      what of the draft is sent
 *   lib/chat/conversation-log.ts         `prepare` seals and signs it
 *   room-access.ts                       renews the device's pass when it had run out; then it is prepared again
 *   queue-message.ts                     makes the outbox's record of it
 *   chat/outbox/pending-message-store.ts keeps it, holds it, publishes it, tries again
 *   lib/nostr/relay-pool.ts              the first relay that accepts is enough
 *   lib/chat/conversation-log.ts         takes the published event in and tells its listeners
 *   room/log/                            draws it
 */

export type SendNeeds = {
  readonly room: RoomContext;
  readonly draft: MessageDraft;
  readonly queueMessage: QueueMessage;
  readonly showStatus: (status: Status) => void;
  /** Seconds in which sending can be undone. */
  readonly sendDelay: () => number;
};

const SIGNER_ANSWERED = 'Your signer answered. Press Send to send your message.';

/** What the Send button does. The draft is emptied only when the outbox has the message. */
export function createSendFlow({ room, draft, queueMessage, showStatus, sendDelay }: SendNeeds) {
  /** Texts on their way to the outbox: a second press sends nothing twice. */
  const submitting = new Set<string>();
  const say = (kind: Status['kind'], text: string) => room.current() && showStatus({ kind, text });

  /** Null when there is nothing to send after all; the person has been told. */
  async function prepare(written: string): Promise<PreparedMessage | null> {
    const session = room.joined?.session;
    if (!session) return null;
    let slow = false;
    const prepared = await withRoomAccess(
      session,
      () => session.chat.prepare(messageText(written)),
      () => {
        slow = true;
        say('progress', SIGNER_SLOW);
      },
    );
    // After a long wait the words may not be meant any more; after a short one the person has only written on.
    const stillMeant = slow ? draft.text === written : draft.text.startsWith(written);
    if (slow || !stillMeant) say('done', stillMeant ? '' : SIGNER_ANSWERED);
    return room.current() && stillMeant ? prepared : null;
  }

  return async function submitMessage(): Promise<void> {
    const written = draft.text;
    const text = messageText(written);
    if (!room.joined || room.joined.session.chat.readOnly || text === '' || submitting.has(text)) return;
    const problem = textProblem(text);
    if (problem) {
      say('problem', problem);
      return;
    }
    submitting.add(text);
    try {
      const prepared = await prepare(written);
      if (!prepared) return;
      await queueMessage(prepared, { editable: true, holdSeconds: sendDelay() });
      if (draft.text.startsWith(written)) draft.write(draft.text.slice(written.length));
    } catch (error) {
      say('problem', sendFailureMessage(error));
    } finally {
      submitting.delete(text);
    }
  };
}
