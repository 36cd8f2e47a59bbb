import { messageOf } from '../../../../lib/message-of.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { withAttachments } from '../../files/attach/file-tray.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { Status } from '../../shell/status-line.ts';
import type { PendingMessageStore } from '../outbox/pending-message-store.ts';
import type { MessageDraft } from './message-draft.ts';
import { wordsBeside } from './message-text.ts';
import { readOwnMessage } from './own-message.ts';

export type EditPendingNeeds = {
  readonly room: RoomContext;
  readonly draft: MessageDraft;
  readonly outbox: PendingMessageStore;
  /** False also when the room has closed meanwhile. */
  readonly confirm: (question: Question) => Promise<boolean>;
  readonly showStatus: (status: Status) => void;
};

const REPLACE: Question = {
  title: 'Replace what you are writing?',
  message: 'The unsent message goes back into the message box in place of what is there now.',
  confirmLabel: 'Replace',
};

const TOO_LATE = 'That message is already on its way, so it can no longer be edited here.';

/** Undo and Edit: an unsent message goes back into the message box, with its files. */
export const createEditPending =
  ({ room, draft, outbox, confirm, showStatus }: EditPendingNeeds) =>
  async (id: string): Promise<void> => {
    if (draft.text.trim() !== '' && !(await confirm(REPLACE))) return;
    try {
      const record = await outbox.take(id);
      if (!record) {
        showStatus({ kind: 'problem', text: TOO_LATE });
        return;
      }
      // it is a message of its own, and no correction of another
      if (draft.subject?.kind === 'edit') draft.turnTo(null);
      const { attachments = [] } = readOwnMessage(room, record) ?? {};
      draft.keepFiles(withAttachments(draft.files, attachments));
      const isSaidByFiles = attachments.length > 0 && record.text === wordsBeside(attachments, '');
      draft.write(isSaidByFiles ? '' : record.text);
    } catch (error) {
      showStatus({ kind: 'problem', text: messageOf(error) });
    }
  };
