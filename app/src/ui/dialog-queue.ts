import type { Owner } from '../../../lib/flow/attempt.ts';
import { askInDialog, type Question } from './action-dialog.tsx';

export type DialogQueue = {
  /** One question is on screen at a time; later ones wait for their turn. */
  confirmAction(question: Question): Promise<boolean>;
  /** For a question about a room or an account. Once that is gone, the question goes too, and counts as declined. */
  confirmInRoom(owner: Owner, question: Question): Promise<boolean>;
};

/** Takes the dialog `actionDialog` of the page's own markup. */
export function createDialogQueue(dialog: HTMLDialogElement): DialogQueue {
  let last: Promise<unknown> = Promise.resolve();

  function inTurn(ask: () => Promise<boolean>): Promise<boolean> {
    const answer = last.then(ask);
    last = answer.catch(() => {});
    return answer;
  }

  return {
    confirmAction: (question) => inTurn(() => askInDialog(dialog, question)),
    confirmInRoom: (owner, question) =>
      inTurn(async () => owner.current() && (await askInDialog(dialog, question, owner.signal)) && owner.current()),
  };
}
