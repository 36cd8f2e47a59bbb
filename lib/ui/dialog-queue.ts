import type { Owner } from '../flow/attempt.ts';
import { type Answer, askInDialog, type Choice, type Offer, type Question } from './action-dialog.tsx';

export type DialogQueue = {
  /** One question is on screen at a time; later ones wait for their turn. */
  confirmAction(question: Question): Promise<boolean>;
  /** For a question about a room or an account. Once that is gone, the question goes too, and counts as declined. */
  confirmInRoom(owner: Owner, question: Question): Promise<boolean>;
  /** For a question with a third answer, or an offer. An owner counts as in `confirmInRoom`. */
  chooseAction(choice: Choice | Offer, owner?: Owner): Promise<Answer>;
};

/** For questions about nothing that could go away. */
const NOBODY: Owner = { current: () => true };

export function createDialogQueue(document: Document): DialogQueue {
  let last: Promise<unknown> = Promise.resolve();

  function ask(question: Question | Choice | Offer, owner = NOBODY): Promise<Answer> {
    const answer = last.then(async () => {
      const chosen = owner.current() ? await askInDialog(document, question, owner) : 'cancel';
      return owner.current() ? chosen : 'cancel';
    });
    last = answer.catch(() => {});
    return answer;
  }

  return {
    confirmAction: async (question) => (await ask(question)) === 'confirm',
    confirmInRoom: async (owner, question) => (await ask(question, owner)) === 'confirm',
    chooseAction: ask,
  };
}
