import type { MessageDraft } from '../send/message-draft.ts';
import { drawComposer } from './composer-view.tsx';
import { lengthNote } from './length-note.ts';

/** The page's message box, and the one owner of what is being written, conversation by conversation. */
export interface Composer {
  /** What is being written in a conversation, whether it is on screen or not. */
  draft(conversation: string): MessageDraft;
  /** Puts a conversation's draft into the box, and says what Send does there. */
  show(conversation: string, submit: () => unknown): void;
  focus(): void;
  /** Something was written and not sent. It ends with the page. */
  readonly holdsDrafts: boolean;
}

export function createComposer(form: HTMLFormElement): Composer {
  const texts = new Map<string, string>();
  let shown = '';
  let submit: () => unknown = () => {};

  function keep(conversation: string, text: string): void {
    if (text) texts.set(conversation, text);
    else texts.delete(conversation);
    if (conversation === shown) draw();
  }

  const textOf = (conversation: string) => texts.get(conversation) ?? '';
  const actions = { write: (text: string) => keep(shown, text), send: () => form.requestSubmit() };
  const draw = () => drawComposer(form, lengthNote(textOf(shown)), actions);

  draw();
  const box = form.querySelector('textarea') as HTMLTextAreaElement;
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    submit();
    box.focus();
  });

  function fillBox(): void {
    const text = textOf(shown);
    // the same text, written again, would move the caret
    if (box.value === text) return;
    box.value = text;
    box.setSelectionRange(text.length, text.length);
  }

  return {
    draft: (conversation) => ({
      get text() {
        return textOf(conversation);
      },
      write(text) {
        keep(conversation, text);
        if (conversation === shown) fillBox();
      },
    }),
    show(conversation, onSubmit) {
      shown = conversation;
      submit = onSubmit;
      draw();
      fillBox();
    },
    focus: () => box.focus(),
    get holdsDrafts() {
      return texts.size > 0;
    },
  };
}
