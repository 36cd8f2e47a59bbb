import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';
import { Surface } from './surface.ts';

/** The answer when a question ends in any other way than by one of its buttons. */
const SAFE = 0;

/** Shows the questions of the desktop process. Every one is answered exactly once, whatever the page does. */
export function startQuestions(port: LayerPort): void {
  const open = new Map<HTMLDialogElement, number>();
  const surface = new Surface({
    key(event) {
      // all others would go to the engine, which opens windows for some
      const { key, shiftKey, ctrlKey, altKey, metaKey } = event;
      const isAnswer = key === 'Tab' || (!shiftKey && ['Enter', ' ', 'Escape'].includes(key));
      if (!isAnswer || ctrlKey || altKey || metaKey) event.preventDefault();
    },
    press(button) {
      const dialog = button?.closest('dialog');
      if (dialog) answer(dialog, Number(button?.dataset.answer));
    },
    removed: () => answerAll(),
  });

  const answer = (dialog: HTMLDialogElement, button: number) => {
    const question = open.get(dialog);
    if (question === undefined) return;
    open.delete(dialog);
    dialog.close(); // gives the focus back
    surface.close(dialog);
    port.send({ is: 'answer', question, button });
  };
  const answerAll = () => {
    for (const dialog of [...open.keys()].reverse()) answer(dialog, SAFE);
  };

  port.on('ask', ({ question, message, detail, buttons }) => {
    const dialog = draw(message, detail, buttons);
    open.set(dialog, question);
    dialog.addEventListener('close', () => answer(dialog, SAFE)); // Escape
    surface.open(dialog);
  });
  listen('pagehide', answerAll);
}

function draw(message: string, detail: string, buttons: readonly string[]): HTMLDialogElement {
  const dialog = document.createElement('dialog');
  const title = document.createElement('h2');
  const text = document.createElement('p');
  const answers = document.createElement('div');
  dialog.role = 'alertdialog';
  dialog.ariaLabelledByElements = [title];
  dialog.ariaDescribedByElements = [text];
  title.textContent = message;
  text.textContent = detail;
  answers.className = 'answers';
  answers.append(
    ...buttons.map((label, index) => {
      const button = document.createElement('button');
      button.textContent = label;
      button.dataset.answer = String(index);
      button.autofocus = index === SAFE;
      return button;
    }),
  );
  dialog.append(title, text, answers);
  return dialog;
}
