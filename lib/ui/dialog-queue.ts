import type { Owner } from '../flow/attempt.ts';
import { createTurns } from '../flow/turns.ts';
import { type Answer, askInDialog, type Choice, type Offer, type Question } from './action-dialog.tsx';

export type DialogQueue = {
  /** One question is on screen at a time. Later ones wait for their turn. */
  confirmAction(question: Question): Promise<boolean>;
  /** For a question about a room or an account. The question closes when its owner ends, and then counts as declined. */
  confirmInRoom(owner: Owner, question: Question): Promise<boolean>;
  /** For a question with a third answer, or an offer. `owner` works as in `confirmInRoom`. */
  chooseAction(choice: Choice | Offer, owner?: Owner): Promise<Answer>;
};

/** The owner of questions that are about no room or account. */
const NOBODY: Owner = { current: () => true };

export function createDialogQueue(document: Document): DialogQueue {
  const inTurn = createTurns();

  function ask(question: Question | Choice | Offer, owner = NOBODY): Promise<Answer> {
    return inTurn(async () => {
      const chosen = owner.current() ? await askInDialog(document, question, owner) : 'cancel';
      return owner.current() ? chosen : 'cancel';
    });
  }

  return {
    confirmAction: async (question) => (await ask(question)) === 'confirm',
    confirmInRoom: async (owner, question) => (await ask(question, owner)) === 'confirm',
    chooseAction: ask,
  };
}
