import type { PendingMessageStore } from '../../chat/outbox/pending-message-store.ts';
import type { Status } from '../../shell/status-line.ts';
import type { MessageDraft } from './message-draft.ts';

export type Question = { readonly title: string; readonly message: string; readonly confirmLabel: string };

export type EditPendingNeeds = {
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

/** Undo and Edit: an unsent message goes back into the message box. */
export const createEditPending =
  ({ draft, outbox, confirm, showStatus }: EditPendingNeeds) =>
  async (id: string): Promise<void> => {
    if (draft.text.trim() !== '' && !(await confirm(REPLACE))) return;
    try {
      const record = await outbox.take(id);
      if (record) draft.write(record.text);
      else showStatus({ kind: 'problem', text: TOO_LATE });
    } catch (error) {
      showStatus({ kind: 'problem', text: error instanceof Error ? error.message : String(error) });
    }
  };
