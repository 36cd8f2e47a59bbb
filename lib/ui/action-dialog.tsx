import { useRef } from 'preact/hooks';
import type { Owner } from '../flow/attempt.ts';
import { openSheet } from './sheet.ts';
import { SheetPage } from './sheet-page.tsx';

export type Question = {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  readonly cancelLabel?: string;
  /** The confirmed action cannot be undone. */
  readonly danger?: boolean;
  /** A lower-case letter that also confirms. The message mentions it. */
  readonly confirmKey?: string;
};

/** A question with a third answer, such as "Forget in this browser only". */
export type Choice = Question & {
  readonly alternativeLabel: string;
  readonly alternativeDanger?: boolean;
};

/** A question with an additional action that the person can tick. It is not ticked at first. */
export type Offer = Question & { readonly offer: string };

/** `alternative`: the third answer, or the ticked offer. */
export type Answer = 'confirm' | 'alternative' | 'cancel';

/** Escape, a press outside the dialog and the end of the question's owner all decline. */
export const askInDialog = (document: Document, question: Question | Choice | Offer, about: Owner): Promise<Answer> =>
  new Promise((resolve) => {
    const sheet = openSheet(document, {
      id: 'actionDialog',
      label: 'actionTitle',
      alert: 'actionDescription',
      focus: '#actionCancel',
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
    sheet.dialog.addEventListener('keydown', ({ key, isComposing, ctrlKey, metaKey, altKey }) => {
      if (isComposing || ctrlKey || metaKey || altKey || key.toLowerCase() !== question.confirmKey) return;
      resolve('confirm');
      sheet.close();
    });
  });

type ActionQuestionProps = {
  readonly question: Question | Choice | Offer;
  readonly answer: (chosen: Answer) => () => void;
};

/** The declining button has the focus, so that Enter alone confirms nothing. */
const ActionQuestion = ({ question, answer }: ActionQuestionProps) => {
  const offer = useRef<HTMLInputElement>(null);
  return (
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
            onClick={() => answer(offer.current?.checked ? 'alternative' : 'confirm')()}
          >
            {question.confirmLabel}
          </button>
        </>
      }
    >
      <p id="actionDescription" class="question">
        {question.message}
      </p>
      {'offer' in question && (
        <label class="check">
          <input ref={offer} type="checkbox" />
          {question.offer}
        </label>
      )}
    </SheetPage>
  );
};
