import { draft } from '../../../../lib/ui/draft.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { FileSettings, WhereFilesGo } from './file-settings-model.ts';

export type FileSettingsActions = {
  select(where: WhereFilesGo): void;
  useOwn(address: string): void;
  close(): void;
};

/** How the address of the person's own server was taken. */
export type ServerCheck = { readonly text: string; readonly isProblem: boolean };

type FileSettingsProps = FileSettings & { readonly check: ServerCheck | null; readonly actions: FileSettingsActions };

export function FileSettingsView({ selected, publicServer, ownServer, check, actions }: FileSettingsProps) {
  const choice = (value: WhereFilesGo, label: string, detail: string) => (
    <label class="file-choice">
      <input
        type="radio"
        name="fileWhere"
        checked={selected === value}
        disabled={value === 'public' && publicServer === null}
        onChange={() => actions.select(value)}
      />
      <span>{label}</span>
      <span class="hint">{detail}</span>
    </label>
  );
  const use = (event: SubmitEvent) => {
    event.preventDefault();
    const field = (event.currentTarget as HTMLFormElement).elements.namedItem('attachServer');
    actions.useOwn((field as HTMLInputElement).value);
  };
  return (
    <SheetPage id="fileSettingsTitle" title="Where files go" close={actions.close}>
      <fieldset class="file-choices" aria-labelledby="fileSettingsTitle">
        {choice('public', 'A public server', publicServer ?? 'This app has no public server set.')}
        {choice('own', 'My own server', 'A Blossom server, by its address.')}
        {choice('off', 'Nowhere', 'Nothing is uploaded from this device.')}
      </fieldset>
      {selected === 'own' && (
        <form onSubmit={use} noValidate>
          <div class="field">
            <label for="attachServer">Address of your server</label>
            <div class="with-button">
              <input
                ref={draft(ownServer)}
                id="attachServer"
                name="attachServer"
                placeholder="https://files.example"
                inputMode="url"
                spellcheck={false}
                autocomplete="off"
                aria-invalid={check?.isProblem}
                aria-describedby="fileOwnCheck"
              />
              <button type="submit">Use this server</button>
            </div>
            <p id="fileOwnCheck" class={check?.isProblem ? 'error' : 'hint'} role="status">
              {check?.text}
            </p>
          </div>
        </form>
      )}
    </SheetPage>
  );
}
