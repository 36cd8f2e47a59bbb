import { render } from 'preact';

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

/** Escape, a press beside the dialog and the signal decline. */
export const askInDialog = (
  dialog: HTMLDialogElement,
  question: Question | Choice,
  signal?: AbortSignal,
): Promise<Answer> =>
  new Promise((resolve) => {
    const withdraw = () => dialog.close();
    // Escape leaves the value as it is, which would repeat the answer to the question before.
    dialog.returnValue = '';
    render(<ActionQuestion {...question} />, dialog);
    signal?.addEventListener('abort', withdraw, { once: true });
    dialog.addEventListener(
      'close',
      () => {
        signal?.removeEventListener('abort', withdraw);
        render(null, dialog);
        const { returnValue } = dialog;
        resolve(returnValue === 'confirm' || returnValue === 'alternative' ? returnValue : 'cancel');
      },
      { once: true },
    );
    dialog.showModal();
  });

/** The way back stands first and so has the focus: Enter alone confirms nothing. */
const ActionQuestion = (question: Question | Choice) => (
  <form method="dialog">
    <h2 id="actionTitle">{question.title}</h2>
    <p id="actionDescription" class="question">
      {question.message}
    </p>
    <div class="sheet-buttons">
      <button id="actionCancel" type="submit" value="cancel">
        {question.cancelLabel ?? 'Cancel'}
      </button>
      {'alternativeLabel' in question && (
        <button
          id="actionAlternative"
          type="submit"
          value="alternative"
          class={question.alternativeDanger ? 'danger' : undefined}
        >
          {question.alternativeLabel}
        </button>
      )}
      <button id="actionConfirm" type="submit" value="confirm" class={question.danger ? 'danger' : 'primary'}>
        {question.confirmLabel}
      </button>
    </div>
  </form>
);
