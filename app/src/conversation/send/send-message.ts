import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import type { MessageOptions } from '../../../../lib/chat/compose-message.ts';
import type { PreparedMessage } from '../../../../lib/chat/conversation-log.ts';
import { calledIn } from '../../../../lib/chat/mentions.ts';
import { MESSAGE_QUEUE_FAILED } from '../../diagnostics/check-result.ts';
import type { AttachFlow } from '../../files/attach/attach-files.ts';
import { readyAttachments, withoutAttachments } from '../../files/attach/file-tray.ts';
import type { Status } from '../../shell/status-line.ts';
import { type Conversation, othersIn } from '../conversation.ts';
import type { DraftSubject, MessageDraft } from './message-draft.ts';
import { isTooLong, messageText, wordsBeside } from './message-text.ts';
import type { QueueMessage } from './queue-message.ts';
import { withAccess } from './send-access.ts';
import { SIGNER_SLOW, sendFailureMessage, sendFinding } from './send-failure.ts';

/*
 * One message, from the Send button to the screen:
 *
 *   send-message.ts                      reads the draft; stops when there is nothing to send, or it is being sent
 *   message-text.ts                      what of the draft is sent
 *   files/attach/attach-files.ts         uploads its files; the message waits for them, and goes with them or not at all
 *   lib/chat/conversation-log.ts         `prepare` seals and signs it
 *   send-access.ts                       renews the device's pass when it had run out; then it is prepared again
 *   queue-message.ts                     makes the outbox's record of it
 *   outbox/outbox.ts                     keeps it, holds it, publishes it, tries again, until a relay keeps it
 *   lib/nostr/relay-pool.ts              the first relay that accepts is enough
 *   lib/chat/conversation-log.ts         takes the published event in and tells its listeners
 *   log/                                 draws it
 *   delivery/follow-delivery.ts          follows it: relays keep it, other devices have it
 */

export type SendNeeds = {
  readonly conversation: Conversation;
  readonly draft: MessageDraft;
  readonly files: Pick<AttachFlow, 'addText' | 'finish'>;
  readonly queueMessage: QueueMessage;
  say(status: Status): void;
  /** Seconds in which sending can be undone. */
  sendDelay(): number;
};

/** What a text is beside its words and files: an answer, a correction, a call to somebody. */
function optionsFor(mentions: readonly string[], subject: DraftSubject | null): MessageOptions {
  if (subject?.kind === 'edit') return { mentions, artwork: subject.shown.artwork, replaces: subject.message.id };
  return { mentions, replyTo: subject?.message };
}

const sameFiles = (one: readonly AttachmentRef[], other: readonly AttachmentRef[] = []) =>
  one.length === other.length && one.every(({ sha256 }, index) => sha256 === other[index]?.sha256);

const FILES_READY = 'Your files are uploaded. Press Send to send your message.';
const SIGNER_ANSWERED = 'Your signer answered. Press Send to send your message.';

/** What the Send button does. The draft is emptied only when the outbox has the message. */
export function createSendFlow({ conversation, draft, files, queueMessage, say, sendDelay }: SendNeeds) {
  const { log, life } = conversation;
  /** Texts on their way to the outbox: a second press sends nothing twice. */
  const submitting = new Set<string>();
  /** A second message would take the same files along. */
  let isSendingFiles = false;

  /** Null when there is nothing to send after all; the person has been told. */
  async function prepare(written: string, subject: DraftSubject | null): Promise<PreparedMessage | null> {
    const text = messageText(written);
    const attachments = readyAttachments(draft.files);
    const mentions = calledIn(text, othersIn(conversation), draft.picked);
    const options = { ...optionsFor(mentions, subject), attachments };
    let slow = false;
    const prepared = await withAccess(
      conversation,
      () => log.prepare(wordsBeside(attachments, text), options),
      () => {
        slow = true;
        say({ kind: 'progress', text: SIGNER_SLOW });
      },
    );
    // After a long wait the words may not be meant any more; after a short one the person has only written on.
    const stillMeant = (slow ? draft.text === written : draft.text.startsWith(written)) && draft.subject === subject;
    if (slow || !stillMeant) say({ kind: 'done', text: stillMeant ? '' : SIGNER_ANSWERED });
    return life.current() && stillMeant ? prepared : null;
  }

  return async function submitMessage(): Promise<void> {
    const { text: written, subject } = draft;
    const text = messageText(written);
    const chosen = draft.files.files;
    if (log.readOnly || isSendingFiles || submitting.has(text)) return;
    if (text === '' && chosen.length === 0) return;
    const isUp = chosen.every(({ state }) => state === 'ready');
    const hasSameFiles = isUp && sameFiles(readyAttachments(draft.files), subject?.shown.attachments);
    if (subject?.kind === 'edit' && text === subject.shown.text.trim() && hasSameFiles) {
      draft.turnTo(null);
      return;
    }
    submitting.add(text);
    let hasFiles = false;
    let isPrepared = false;
    try {
      if (isTooLong(text) && !files.addText(text)) return;
      hasFiles = draft.files.files.length > 0;
      isSendingFiles ||= hasFiles;
      if (!(await files.finish())) return;
      // the person may be in the middle of a word
      if (!draft.text.startsWith(written)) {
        say({ kind: 'done', text: FILES_READY });
        return;
      }
      const prepared = await prepare(written, subject);
      if (!prepared) return;
      isPrepared = true;
      // taken back into the box, it would have forgotten what it was about
      const { attachments = [] } = prepared.message;
      await queueMessage(prepared, { editable: !subject && attachments.length === 0, holdSeconds: sendDelay() });
      if (draft.text.startsWith(written)) draft.write(draft.text.slice(written.length));
      if (attachments.length > 0) draft.keepFiles(withoutAttachments(draft.files, attachments));
      if (subject && draft.subject === subject) draft.turnTo(null);
    } catch (error) {
      say({
        kind: 'problem',
        text: sendFailureMessage(error),
        finding: isPrepared ? MESSAGE_QUEUE_FAILED : sendFinding(error),
      });
    } finally {
      submitting.delete(text);
      if (hasFiles) isSendingFiles = false;
    }
  };
}
