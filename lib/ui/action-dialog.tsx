import { useRef } from 'preact/hooks';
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
  /** A small letter that confirms as well. The message says so. */
  readonly confirmKey?: string;
};

/** A question with a third way out, as in "Forget in this browser only". */
export type Choice = Question & {
  readonly alternativeLabel: string;
  readonly alternativeDanger?: boolean;
};

/** A question with something more that can be done at once. It is not ticked. */
export type Offer = Question & { readonly offer: string };

/** `alternative`: the third way out, or the offer as well. */
export type Answer = 'confirm' | 'alternative' | 'cancel';

/** Escape, a press beside the dialog and the end of what it is about decline. */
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

/** The way back has the focus: Enter alone confirms nothing. */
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
