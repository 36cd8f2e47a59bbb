import type { Clock } from '../../flow/clock.ts';
import { addActivity, addAttachment, attachmentState } from '../document/card-details.ts';
import { LONGEST_ACTIVITY_TEXT } from '../document/read-card.ts';
import { isSharedMap } from '../document/shared-map.ts';
import type { BoardSession } from '../ports.ts';
import { isDone, referenceOf, uploadsOf, type WaitingFile } from '../waiting-files/waiting-file.ts';
import { deleteWaitingFile, findWaitingFile, noteProgress } from '../waiting-files/waiting-rows.ts';

/** What became of a file that at least one server has. "partial" while others of the board's servers lack it. */
export type Completion = 'attached' | 'partial' | 'card-gone' | 'taken-off';

/** Where the file is in the document. */
type Standing = 'card-gone' | ReturnType<typeof attachmentState>;

type CompletionNeeds = { readonly session: BoardSession; readonly person: string; readonly clock: Clock };

/**
 * Puts the file on its card, where the others see it, and notes that in the same transaction: so it comes there once, whenever the program
 * ends. Throws when the file waits no more.
 */
export async function completeAttachmentUpload(
  { session, person, clock }: CompletionNeeds,
  waiting: WaitingFile,
  current: readonly string[],
): Promise<Completion> {
  const { id, cardId, file } = waiting;
  const owner = { person, boardId: session.boardId };
  const now = clock.nowMs();
  let standing: Standing = 'absent';
  let completion: Completion = 'attached';

  await session.commit(
    (board) => {
      standing = isSharedMap(board.records.get(cardId)) ? attachmentState(board, cardId, id) : 'card-gone';
      if (standing !== 'absent') return undefined;
      board.doc.transact(() => {
        addAttachment(board, cardId, referenceOf(waiting, now));
        addActivity(board, cardId, person, `attached ${file.name}`.slice(0, LONGEST_ACTIVITY_TEXT), now);
      });
      return undefined;
    },
    {
      stores: ['device'],
      async write({ device }) {
        const kept = await findWaitingFile(device, owner, id);
        if (!kept) throw new Error('Attachment upload changed');
        completion = completionOf(standing, isDone(kept, current));
        if (completion !== 'partial') await deleteWaitingFile(device, uploadsOf(owner) + id);
        else await noteProgress(device, owner, id, { ...kept, attachedAt: kept.attachedAt ?? now });
      },
    },
  );
  return completion;
}

function completionOf(standing: Standing, isEverywhere: boolean): Completion {
  if (standing === 'card-gone') return standing;
  if (standing === 'removed') return 'taken-off';
  return isEverywhere ? 'attached' : 'partial';
}
