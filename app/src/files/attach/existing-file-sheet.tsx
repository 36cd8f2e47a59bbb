import { useState } from 'preact/hooks';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import type { Owner } from '../../../../lib/flow/attempt.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';

/** As the person typed it: the event that announced the file, and the file's key. */
type FileQuery = { readonly text: string; readonly key: string };

/** Rejects with the sentence to show. */
export type FindFile = (query: FileQuery, signal: AbortSignal) => Promise<AttachmentRef>;

/** Asks which file on a server is meant. Gives null when the person closes the sheet, or the room closes. */
export const askForExistingFile = (document: Document, room: Owner, find: FindFile): Promise<AttachmentRef | null> =>
  new Promise((resolve) => {
    openSheet(document, {
      id: 'existingFile',
      label: 'existingFileTitle',
      closedBy: 'closerequest',
      focus: 'input',
      life: room,
      view(sheet) {
        const add = async (query: FileQuery) => {
          resolve(await find(query, sheet.signal));
          sheet.close();
        };
        return <ExistingFile add={add} close={sheet.close} />;
      },
    }).onClose(() => resolve(null));
  });

type FormProps = { add(query: FileQuery): Promise<void>; close(): void };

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
    <SheetPage
      id="existingFileTitle"
      title="Add a file that is on a server"
      close={close}
      buttons={
        <button class="primary" type="submit" form="existingFileForm" disabled={status.isBusy}>
          Add
        </button>
      }
    >
      <form id="existingFileForm" class="file-choices" autocomplete="off" noValidate onSubmit={submit}>
        {field('attachEvent', 'File event')}
        {field('attachKey', 'Recovery key')}
        <p id="existingFileStatus" class={status.isBusy || !status.text ? 'hint' : 'error'} role="status">
          {status.text}
        </p>
      </form>
    </SheetPage>
  );
}
