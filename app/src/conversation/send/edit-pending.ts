import { MAX_ATTACHMENTS } from '../../../../lib/chat/attachments.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { withAttachments } from '../../files/attach/file-tray.ts';
import type { WaitingFiles } from '../../files/group-storage/waiting-files.ts';
import type { Status } from '../../shell/status-line.ts';
import type { Conversation } from '../conversation.ts';
import type { Outbox } from '../outbox/outbox.ts';
import type { MessageDraft } from './message-draft.ts';
import { wordsBeside } from './message-text.ts';
import { readOwnMessage } from './own-message.ts';

export type EditPendingNeeds = {
  readonly conversation: Conversation;
  readonly draft: MessageDraft;
  readonly outbox: Pick<Outbox, 'take'>;
  readonly waiting: Pick<WaitingFiles, 'reason' | 'isLost'>;
  /** False also when the conversation has closed meanwhile. */
  confirm(question: Question): Promise<boolean>;
  say(status: Status): void;
};

const REPLACE: Question = {
  title: 'Replace what you are writing?',
  message: 'The unsent message goes back into the message box in place of what is there now.',
  confirmLabel: 'Replace',
};

const TOO_LATE = 'That message is already on its way, so it can no longer be edited here.';

/**
 * Undo and Edit: an unsent message goes back into the message box, with its files. What the person has agreed to replace makes
 * room for it; everything else that they have written stays below.
 */
export const createEditPending =
  ({ conversation, draft, outbox, waiting, confirm, say }: EditPendingNeeds) =>
  async (id: string): Promise<void> => {
    const isWriting = draft.text.trim() !== '' || draft.artwork.length > 0;
    if (isWriting && !(await confirm(REPLACE))) return;
    const replaced = draft.text;
    try {
      const record = await outbox.take(id);
      if (!record) {
        say({ kind: 'problem', text: TOO_LATE });
        return;
      }
      // it is a message of its own, and no correction of another: what was set aside for that one comes back
      const isCorrecting = draft.subject?.kind === 'edit';
      if (isCorrecting) draft.turnTo(null);
      const below = !isCorrecting && draft.text === replaced ? '' : draft.text;
      const { attachments = [], artwork = [] } = readOwnMessage(conversation, record) ?? {};
      const lost = record.storage ? attachments.filter(({ sha256 }) => waiting.isLost(sha256)) : [];
      const here = attachments.filter((file) => !lost.includes(file));
      draft.keepFiles(withAttachments(draft.files, here, waiting.reason));
      draft.keepArtwork([...artwork, ...(isCorrecting ? draft.artwork : [])].slice(0, MAX_ATTACHMENTS));
      if (lost.length > 0) {
        const names = lost.map(({ name = 'a file' }) => name).join(', ');
        say({ kind: 'problem', text: `No longer waiting on this device: ${names}. Add it again.` });
      }
      const isSaidByFiles = record.text === wordsBeside({ attachments, artwork }, '');
      draft.write([isSaidByFiles ? '' : record.text, below].filter((text) => text !== '').join('\n'));
    } catch (error) {
      say({ kind: 'problem', text: messageOf(error) });
    }
  };
