import type { Owner } from '../flow/attempt.ts';
import { openSheet } from './sheet.ts';
import { SheetPage } from './sheet-page.tsx';

export type Question = {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  readonly cancelLabel?: string;
  /** What is confirmed cannot be taken back. */
  readonly danger?: boolean;
};

/** A question with a third way out, as in "Forget in this browser only". */
export type Choice = Question & {
  readonly alternativeLabel: string;
  readonly alternativeDanger?: boolean;
};

export type Answer = 'confirm' | 'alternative' | 'cancel';

/** Escape, a press beside the dialog and the end of what it is about decline. */
export const askInDialog = (document: Document, question: Question | Choice, about: Owner): Promise<Answer> =>
  new Promise((resolve) => {
    const sheet = openSheet(document, {
      id: 'actionDialog',
      label: 'actionTitle',
      alert: 'actionDescription',
      life: about,
      view({ close }) {
        const answer = (chosen: Answer) => () => {
          resolve(chosen);
          close();
        };
        return <ActionQuestion question={question} answer={answer} />;
      },
    });
    sheet.onClose(() => resolve('cancel'));
  });

type ActionQuestionProps = {
  readonly question: Question | Choice;
  readonly answer: (chosen: Answer) => () => void;
};

/** The way back stands first and so has the focus: Enter alone confirms nothing. */
const ActionQuestion = ({ question, answer }: ActionQuestionProps) => (
  <SheetPage
    id="actionTitle"
    title={question.title}
    buttons={
      <>
        <button id="actionCancel" type="button" onClick={answer('cancel')}>
          {question.cancelLabel ?? 'Cancel'}
        </button>
        {'alternativeLabel' in question && (
          <button
            id="actionAlternative"
            type="button"
            class={question.alternativeDanger ? 'danger' : undefined}
            onClick={answer('alternative')}
          >
            {question.alternativeLabel}
          </button>
        )}
        <button
          id="actionConfirm"
          type="button"
          class={question.danger ? 'danger primary' : 'primary'}
          onClick={answer('confirm')}
        >
          {question.confirmLabel}
        </button>
      </>
    }
  >
    <p id="actionDescription" class="question">
      {question.message}
    </p>
  </SheetPage>
);
