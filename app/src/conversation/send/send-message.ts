import type { MessageOptions } from '../../../../lib/chat/compose-message.ts';
import type { PreparedMessage } from '../../../../lib/chat/conversation-writer.ts';
import { calledIn } from '../../../../lib/chat/mentions.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { MESSAGE_QUEUE_FAILED } from '../../diagnostics/check-result.ts';
import type { AttachFlow } from '../../files/attach/attach-files.ts';
import { readyAttachments, withoutAttachments } from '../../files/attach/file-tray.ts';
import type { Status } from '../../shell/status-line.ts';
import { applyModelShortcut } from '../composer/model-shortcuts.ts';
import { type Conversation, othersIn } from '../conversation.ts';
import { writtenWords } from '../text/artwork.ts';
import type { DraftSubject, MessageDraft } from './message-draft.ts';
import { isTooLong, messageText, wordsBeside } from './message-text.ts';
import type { QueueMessage } from './queue-message.ts';
import { withAccess } from './send-access.ts';
import { sendFailureMessage, sendFinding } from './send-failure.ts';

/*
 * One message, from the Send button to the screen:
 *
 *   send-message.ts                      reads the draft; stops when there is nothing to send, or it is being sent
 *   message-text.ts                      what of the draft is sent
 *   files/attach/attach-files.ts         uploads its files; the message waits for them, and goes with them or not at all
 *   lib/chat/conversation-log.ts         `prepare` seals and signs it
 *   send-access.ts                       asks for the room's present key, and renews the device's pass when it had run out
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
  /** The outbox has what the person wrote. */
  sent?: ((text: string) => void) | undefined;
};

/** Whether it answers another message, or corrects one. */
const aboutOther = (subject: DraftSubject | null): MessageOptions =>
  subject?.kind === 'edit' ? { replaces: subject.message.id } : { replyTo: subject?.message };

type Named = { readonly sha256: string };

const areSame = (one: readonly Named[], other: readonly Named[] = []) =>
  one.length === other.length && one.every(({ sha256 }, index) => sha256 === other[index]?.sha256);

const FILES_READY = 'Your files are uploaded. Press Send to send your message.';
const SIGNER_ANSWERED = 'Your signer answered. Press Send to send your message.';

/** What the Send button does. The draft is emptied only when the outbox has the message. */
export function createSendFlow({ conversation, draft, files, queueMessage, say, sendDelay, sent }: SendNeeds) {
  const { log, life, limit } = conversation;
  /** Texts on their way to the outbox: a second press sends nothing twice. */
  const submitting = new Set<string>();
  /** A second message would take the same files and stickers along. */
  let isSendingMore = false;

  /** To the agent whose model somebody chose. Null where they have to say more, and have been told. */
  function addressed(text: string): string | null {
    const { models } = conversation;
    // where there is nothing to choose, a "^" is a character like any other
    if (!models?.shortcuts.length) return text;
    try {
      return applyModelShortcut(text, models);
    } catch (error) {
      say({ kind: 'problem', text: messageOf(error) });
      return null;
    }
  }

  /** Null when there is nothing to send after all; the person has been told. */
  async function prepare(written: string, text: string, subject: DraftSubject | null): Promise<PreparedMessage | null> {
    const more = { attachments: readyAttachments(draft.files), artwork: draft.artwork };
    const mentions = calledIn(text, othersIn(conversation), draft.picked);
    const options = { ...aboutOther(subject), ...more, mentions };
    const isUntouched = () => draft.text === written && draft.artwork === more.artwork;
    let isLate = false;
    const prepared = await withAccess(
      conversation,
      () => log.prepare(wordsBeside(more, text), options),
      (status) => {
        isLate = true;
        say(status);
      },
    );
    // After a long wait the words may not be meant any more; after a short one the person has only written on.
    const stillMeant = (isLate ? isUntouched() : draft.text.startsWith(written)) && draft.subject === subject;
    if (!stillMeant) say({ kind: 'done', text: SIGNER_ANSWERED });
    return life.current() && stillMeant ? prepared : null;
  }

  return async function submitMessage(): Promise<void> {
    const { text: written, subject, artwork } = draft;
    const text = messageText(written);
    const chosen = draft.files.files;
    if (log.readOnly || isSendingMore || submitting.has(text)) return;
    if (text === '' && chosen.length === 0 && artwork.length === 0) return;
    const isUp = chosen.every(({ state }) => state === 'ready');
    if (subject?.kind === 'edit' && isUp && text === writtenWords(subject.shown).trim()) {
      const { shown } = subject;
      if (areSame(readyAttachments(draft.files), shown.attachments) && areSame(artwork, shown.artwork)) {
        draft.turnTo(null);
        return;
      }
    }
    if (limit && limit.lengthOf(text) > limit.most) {
      say({ kind: 'problem', text: limit.refusal });
      return;
    }
    const said = addressed(text);
    if (said === null) return;
    submitting.add(text);
    let hasMore = false;
    let isPrepared = false;
    try {
      if (isTooLong(said) && !files.addText(said)) return;
      hasMore = draft.files.files.length > 0 || artwork.length > 0;
      isSendingMore ||= hasMore;
      if (!(await files.finish())) return;
      // the person may be in the middle of a word
      if (!draft.text.startsWith(written) || draft.artwork !== artwork) {
        say({ kind: 'done', text: FILES_READY });
        return;
      }
      const prepared = await prepare(written, said, subject);
      if (!prepared) return;
      isPrepared = true;
      // taken back into the box, it would have forgotten what it was about
      const { attachments = [] } = prepared.message;
      await queueMessage(prepared, { editable: !subject && attachments.length === 0, holdSeconds: sendDelay() });
      sent?.(text);
      if (draft.text.startsWith(written)) draft.write(draft.text.slice(written.length));
      if (attachments.length > 0) draft.keepFiles(withoutAttachments(draft.files, attachments));
      if (artwork.length > 0) draft.keepArtwork(draft.artwork.filter((each) => !artwork.includes(each)));
      if (subject && draft.subject === subject) draft.turnTo(null);
    } catch (error) {
      say({
        kind: 'problem',
        text: sendFailureMessage(error),
        finding: isPrepared ? MESSAGE_QUEUE_FAILED : sendFinding(error),
      });
    } finally {
      submitting.delete(text);
      if (hasMore) isSendingMore = false;
    }
  };
}
