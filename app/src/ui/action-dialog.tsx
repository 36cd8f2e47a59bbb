import { render } from 'preact';

export type Question = {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  readonly cancelLabel?: string;
  /** What is confirmed cannot be taken back. */
  readonly danger?: boolean;
};

/** Escape, a press beside the dialog and the signal decline. */
export const askInDialog = (dialog: HTMLDialogElement, question: Question, signal?: AbortSignal): Promise<boolean> =>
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
        resolve(dialog.returnValue === 'confirm');
      },
      { once: true },
    );
    dialog.showModal();
  });

/** The way back stands first and so has the focus: Enter alone confirms nothing. */
const ActionQuestion = ({ title, message, confirmLabel, cancelLabel = 'Cancel', danger }: Question) => (
  <form method="dialog">
    <h2 id="actionTitle">{title}</h2>
    <p id="actionDescription" class="question">
      {message}
    </p>
    <div class="sheet-buttons">
      <button id="actionCancel" type="submit" value="cancel">
        {cancelLabel}
      </button>
      <button id="actionConfirm" type="submit" value="confirm" class={danger ? 'danger' : 'primary'}>
        {confirmLabel}
      </button>
    </div>
  </form>
);
