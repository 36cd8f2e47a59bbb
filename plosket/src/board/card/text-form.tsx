import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { type DraftPlace, draftField } from '../drafts.ts';
import { FieldError } from '../field-error.tsx';
import type { BoardPage } from '../page.ts';
import { refusalText } from '../refusals.ts';

type TextFormProps = {
  readonly page: Pick<BoardPage, 'drafts' | 'board' | 'root'>;
  readonly cardId: string;
  /** Names the field, and the words that wait in it. */
  readonly label: string;
  readonly class: string;
  readonly longest: number;
  /** Several lines can be written. Ctrl or Cmd with Enter sends them. */
  readonly isLong?: boolean;
  /** What is said when there is nothing to send. */
  readonly missing?: string;
  /** Rejects when the text is not kept. */
  send(text: string): Promise<unknown>;
  readonly children: (isBusy: boolean) => ComponentChildren;
};

const tooLong = (longest: number) => `This is too long: ${longest.toLocaleString('en-GB')} characters fit here.`;

/** The form for an addition to a card. Typed text stays with the card until it is stored, also while another card is open. */
export function TextForm(props: TextFormProps) {
  const { page, cardId, label, class: look, longest, isLong = false, missing = '', send, children } = props;
  const { drafts, board, root } = page;
  const [isBusy, setBusy] = useState(false);
  const excess = (text: string) => (text.trim().length > longest ? tooLong(longest) : '');
  const field = useRef<HTMLInputElement | HTMLTextAreaElement | null>(null);
  const place: DraftPlace = { boardId: board.boardId, cardId, field: label };
  const [problem, setProblem] = useState(() => excess(drafts.at(place)?.typed ?? ''));
  const { ref, onInput } = draftField(drafts, place);
  const id = `${label.toLowerCase().replaceAll(' ', '-')}-error`;

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    const typed = drafts.at(place)?.typed ?? '';
    const text = typed.trim();
    if (!text) {
      setProblem(missing);
      if (missing) field.current?.focus();
      return;
    }
    if (isBusy) return;
    setProblem(excess(text));
    if (excess(text)) return;
    setBusy(true);
    try {
      await send(text);
      if (drafts.at(place)?.typed === typed) drafts.forget(place);
      const { activeElement, body } = root.ownerDocument;
      if (activeElement === body || field.current?.form?.contains(activeElement)) field.current?.focus();
    } catch (error) {
      setProblem(refusalText(error));
    }
    setBusy(false);
  }

  const common = {
    ref(element: HTMLInputElement | HTMLTextAreaElement | null) {
      field.current = element;
      ref(element);
    },
    name: label,
    'aria-label': label,
    'aria-invalid': problem !== '',
    'aria-describedby': id,
    placeholder: label,
    dir: 'auto' as const,
    onInput(event: InputEvent & { readonly currentTarget: HTMLInputElement | HTMLTextAreaElement }) {
      onInput(event);
      setProblem(excess(event.currentTarget.value));
    },
  };
  return (
    <form class={look} noValidate autocomplete="off" onSubmit={submit}>
      {isLong ? (
        <textarea
          {...common}
          rows={1}
          onKeyDown={(event) => {
            const { key, ctrlKey, metaKey, isComposing } = event;
            if (key === 'Enter' && (ctrlKey || metaKey) && !isComposing) void submit(event);
          }}
        />
      ) : (
        <input {...common} enterkeyhint="done" />
      )}
      {children(isBusy)}
      <FieldError id={id} text={problem} />
    </form>
  );
}
