import { render } from 'preact';
import { useState } from 'preact/hooks';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';

type Named = { readonly text: string; readonly key: string };

/** Rejects with the sentence to show. */
export type FindFile = (named: Named, signal: AbortSignal) => Promise<AttachmentRef>;

/** Asks which file on a server is meant. Gives null when the person closes the dialog. */
export const askForExistingFile = (dialog: HTMLDialogElement, find: FindFile): Promise<AttachmentRef | null> =>
  new Promise((resolve) => {
    const closing = new AbortController();
    let found: AttachmentRef | null = null;
    const add = async (named: Named) => {
      found = await find(named, closing.signal);
      dialog.close();
    };
    dialog.addEventListener(
      'close',
      () => {
        closing.abort();
        // the key does not stay on the page
        render(null, dialog);
        resolve(found);
      },
      { once: true },
    );
    render(<ExistingFile add={add} close={() => dialog.close()} />, dialog);
    dialog.showModal();
  });

type FormProps = { add(named: Named): Promise<void>; close(): void };

function ExistingFile({ add, close }: FormProps) {
  const [status, setStatus] = useState<{ readonly text: string; readonly isBusy: boolean }>({
    text: '',
    isBusy: false,
  });
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    const { attachEvent, attachKey } = (event.currentTarget as HTMLFormElement).elements as unknown as Record<
      'attachEvent' | 'attachKey',
      HTMLInputElement
    >;
    setStatus({ text: 'Checking…', isBusy: true });
    add({ text: attachEvent.value, key: attachKey.value }).catch(({ message }: Error) =>
      setStatus({ text: message, isBusy: false }),
    );
  };
  const field = (name: string, label: string) => (
    <div class="field">
      <label for={name}>{label}</label>
      <input id={name} name={name} spellcheck={false} aria-describedby="existingFileStatus" />
    </div>
  );
  return (
    <form autocomplete="off" noValidate onSubmit={submit}>
      <h2 id="existingFileTitle">Add a file that is on a server</h2>
      {field('attachEvent', 'File event')}
      {field('attachKey', 'Recovery key')}
      <p id="existingFileStatus" class={status.isBusy || !status.text ? 'hint' : 'error'} role="status">
        {status.text}
      </p>
      <div class="sheet-buttons">
        <button type="button" onClick={close}>
          Cancel
        </button>
        <button class="primary" type="submit" disabled={status.isBusy}>
          Add
        </button>
      </div>
    </form>
  );
}
