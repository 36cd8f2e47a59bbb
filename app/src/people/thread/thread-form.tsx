import { utf8 } from '../../../../lib/crypto/bytes.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { LONGEST_MESSAGE_BYTES } from '../write/message-composer.ts';

type FormProps = {
  readonly name: string;
  readonly text: string;
  /** The message before is still on its way to them. */
  readonly isBusy: boolean;
  write(text: string): void;
  send(): void;
};

/** From here on the person may want to know. */
const NEAR_THE_END = 200;

const bytesLeft = (text: string) => LONGEST_MESSAGE_BYTES - utf8(text).length;

export const canSend = ({ text, isBusy }: Pick<FormProps, 'text' | 'isBusy'>): boolean =>
  !isBusy && text.trim() !== '' && bytesLeft(text) >= 0;

/** What stands in the message box. Its text is the view's to write there: drawing never touches it. */
export function ThreadForm({ name, text, isBusy, write, send }: FormProps) {
  const left = bytesLeft(text);
  const onKeyDown = (event: KeyboardEvent & { readonly currentTarget: HTMLTextAreaElement }) => {
    const { key, isComposing, shiftKey, repeat, currentTarget } = event;
    if (isComposing || shiftKey) return;
    if (key === 'Escape' && text === '') currentTarget.dispatchEvent(new Event('thread:back', { bubbles: true }));
    if (key !== 'Enter') return;
    event.preventDefault();
    // a held key is one press
    if (!repeat) send();
  };
  return (
    <>
      <span class="badge quiet" aria-hidden="true">
        Nostr
      </span>
      <textarea
        id="peopleThreadInput"
        rows={1}
        enterkeyhint="send"
        placeholder={`Message ${name}`}
        aria-label={`Message ${name} on Nostr`}
        aria-describedby={left <= NEAR_THE_END ? 'peopleThreadLength' : undefined}
        dir="auto"
        onInput={({ currentTarget }) => write(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {left <= NEAR_THE_END && (
        <p id="peopleThreadLength" class={`length ${left < 0 ? 'too-long' : 'left'}`} aria-live="polite">
          {left < 0 ? `Too long by ${-left} bytes` : `${left} bytes left`}
        </p>
      )}
      <button
        id="peopleThreadSend"
        class="icon-button send"
        type="submit"
        aria-label="Send"
        disabled={!canSend({ text, isBusy })}
      >
        <Icon name="up" />
      </button>
    </>
  );
}
