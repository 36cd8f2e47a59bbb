import { useState } from 'preact/hooks';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { draft } from '../../../../lib/ui/draft.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { chooseFileServer, defaultFileServer, RETIRED_STORAGE_TEXT, turnUploadsOff } from '../storage-plan.ts';
import { readFileSettings, type WhereFilesGo } from './file-settings-model.ts';

type FileSettingsProps = {
  readonly store: DeviceStore;
  /** The program's own file server. */
  readonly defaultServer: string | undefined;
  /** Keeps a choice, or says that it could not be kept. */
  change(work: () => void): void;
};

/** How the address of the person's own server was taken. */
type ServerCheck = { readonly text: string; readonly isProblem: boolean };

/** Where the files of messages go from this device. */
export function FileSettings({ store, defaultServer, change }: FileSettingsProps) {
  /** Chosen, but without an address yet: nothing is kept of it until there is one. */
  const [isPickingOwn, setPickingOwn] = useState(false);
  const [check, setCheck] = useState<ServerCheck | null>(null);
  const settings = readFileSettings(store, defaultServer);
  const selected = isPickingOwn ? 'own' : settings.selected;

  function select(where: WhereFilesGo): void {
    setPickingOwn(where === 'own');
    setCheck(null);
    const server = defaultFileServer(defaultServer);
    change(() => {
      if (where === 'off') turnUploadsOff(store);
      if (where === 'public' && server) chooseFileServer(store, server.origin, 'default');
    });
  }

  function useOwn(event: SubmitEvent): void {
    event.preventDefault();
    const field = (event.currentTarget as HTMLFormElement).elements.namedItem('attachServer') as HTMLInputElement;
    try {
      const origin = chooseFileServer(store, field.value);
      setPickingOwn(false);
      setCheck({ text: `Files you send go to ${serverHost(origin)}.`, isProblem: false });
    } catch (error) {
      setCheck({ text: refusalText(error), isProblem: true });
      field.focus();
    }
  }

  const choice = (value: WhereFilesGo, label: string, detail: string) => (
    <label class="choice">
      <input
        type="radio"
        name="fileWhere"
        value={value}
        checked={selected === value}
        disabled={value === 'public' && settings.publicServer === null}
        onChange={() => select(value)}
      />
      <span>
        {label}
        <span class="hint">{detail}</span>
      </span>
    </label>
  );
  return (
    <div class="rows">
      <div role="radiogroup" aria-labelledby="settingsTitle">
        {choice('public', 'A public server', settings.publicServer ?? 'This app has no public server set.')}
        {choice('own', 'My own server', 'A Blossom server, by its address.')}
        {choice('off', 'Nowhere', 'Nothing is uploaded from this device.')}
      </div>
      {selected === 'own' && (
        <form id="fileOwnMore" onSubmit={useOwn} noValidate>
          <div class="field">
            <label for="attachServer">Address of your server</label>
            <div class="with-button">
              <input
                ref={draft(settings.ownServer)}
                id="attachServer"
                name="attachServer"
                placeholder="https://files.example"
                inputMode="url"
                spellcheck={false}
                autocomplete="off"
                aria-invalid={check?.isProblem}
                aria-describedby="fileOwnCheck"
                onInput={() => setCheck(null)}
              />
              <button id="saveFileStorage" type="submit">
                Use this server
              </button>
            </div>
            <p id="fileOwnCheck" class={check?.isProblem ? 'error' : 'hint'} role="status">
              {check?.text}
            </p>
          </div>
        </form>
      )}
    </div>
  );
}

const refusalText = (error: unknown) =>
  messageOf(error) === RETIRED_STORAGE_TEXT
    ? `${RETIRED_STORAGE_TEXT} Choose another server.`
    : 'Type an address that starts with https://.';
