import type { Question } from '../../../lib/ui/action-dialog.tsx';
import type { AttachFlow } from '../files/attach/attach-files.ts';
import type { WaitingFiles } from '../files/group-storage/waiting-files.ts';
import type { ReceiveFile } from '../files/received/received-files.ts';
import type { Status } from '../shell/status-line.ts';
import type { DraftStore } from './composer/draft-store.ts';
import type { Conversation } from './conversation.ts';
import type { ConversationDelivery } from './delivery/follow-delivery.ts';
import type { KeptPlace } from './log/kept-place.ts';
import type { RowActions } from './log/message-row.tsx';
import type { News } from './news.ts';
import type { RoomNotes } from './notes/room-notes.ts';
import type { Outbox } from './outbox/outbox.ts';
import type { Renew } from './outbox/pending-message.ts';
import { createEditPending } from './send/edit-pending.ts';
import {
  createMessageActions,
  type GiveTask,
  type MessageActions,
  type MessageActionsNeeds,
} from './send/message-actions.ts';
import type { MessageDraft } from './send/message-draft.ts';
import { createMessageQueue, type QueueMessage } from './send/queue-message.ts';
import { messageRenewer } from './send/renew-message.ts';
import { createSendFlow } from './send/send-message.ts';

export type OpenConversationNeeds = {
  readonly conversation: Conversation;
  readonly outbox: Outbox;
  readonly delivery: ConversationDelivery;
  readonly notes: Pick<RoomNotes, 'all' | 'onChange'>;
  /** What is new to the person. Null where it is not noted how far they read. */
  readonly news: (() => News) | null;
  /** The place where the person stopped reading. Null where it is not kept. */
  readonly place: KeptPlace | null;
  readonly draft: MessageDraft;
  /** Keeps the text of the draft on this device. */
  readonly draftStore: DraftStore;
  readonly files: AttachFlow;
  readonly waiting: WaitingFiles;
  readonly receive: ReceiveFile;
  /** False also when the conversation has closed meanwhile. */
  confirm(question: Question): Promise<boolean>;
  /** Says more about a writer. */
  showPerson: RowActions['showPerson'];
  /** Seconds in which sending can be undone. */
  sendDelay(): number;
  /** Absent where there are no tasks. */
  readonly giveTask?: GiveTask | undefined;
  readonly zapFor?: MessageActionsNeeds['zapFor'];
  /** The outbox has what the person wrote. */
  sent?: ((text: string) => void) | undefined;
  say(status: Status): void;
};

/** A conversation with everything that a person can do in it, whether it is on screen or not. */
export type OpenConversation = Pick<
  OpenConversationNeeds,
  | 'conversation'
  | 'outbox'
  | 'delivery'
  | 'notes'
  | 'news'
  | 'place'
  | 'draftStore'
  | 'files'
  | 'receive'
  | 'showPerson'
  | 'say'
> & {
  /** Hands a prepared message to the outbox. */
  readonly queueMessage: QueueMessage;
  /** What the Send button does. */
  submit(): Promise<void>;
  /** Puts an unsent message back into the message box. */
  editPending(id: string): Promise<void>;
  /** Null where nothing can be written. */
  readonly actions: MessageActions | null;
  readonly renew: Renew;
};

export function openConversation(needs: OpenConversationNeeds): OpenConversation {
  const { conversation, outbox, delivery, notes, news, place } = needs;
  const { draft, draftStore, files, waiting, receive, showPerson, confirm, say } = needs;
  const renew = messageRenewer({ conversation, say });
  const queueMessage = createMessageQueue({ conversation, outbox, renew, waiting });
  const writing = { conversation, draft, queueMessage, say };
  return {
    conversation,
    outbox,
    delivery,
    notes,
    news,
    place,
    draftStore,
    files,
    receive,
    showPerson,
    say,
    renew,
    queueMessage,
    submit: createSendFlow({ ...writing, files, sendDelay: needs.sendDelay, sent: needs.sent }),
    editPending: createEditPending({ conversation, draft, outbox, waiting, confirm, say }),
    actions: conversation.log.readOnly
      ? null
      : createMessageActions({ ...writing, confirm, giveTask: needs.giveTask, zapFor: needs.zapFor }),
  };
}
