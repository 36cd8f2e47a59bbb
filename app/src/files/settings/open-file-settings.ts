import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { chooseFileServer, defaultFileServer, RETIRED_STORAGE_TEXT, turnUploadsOff } from '../storage-plan.ts';
import { readFileSettings } from './file-settings-model.ts';
import { drawFileSettings, type FileSettingsActions, type FileSettingsPicture } from './file-settings-view.tsx';

export type FileSettingsNeeds = {
  readonly dialog: HTMLDialogElement;
  readonly store: DeviceStore;
  /** The program's own file server. */
  readonly defaultServer: string | undefined;
};

/** Gives what opens the dialog, which resolves when the person has closed it. */
export function createFileSettings({ dialog, store, defaultServer }: FileSettingsNeeds): () => Promise<void> {
  /** Chosen, but without an address yet: nothing is kept of it until there is one. */
  let isPickingOwn = false;
  let check: FileSettingsPicture['check'] = null;

  function draw(): void {
    const settings = readFileSettings(store, defaultServer);
    const selected = isPickingOwn ? 'own' : settings.selected;
    drawFileSettings(dialog, { ...settings, selected, check }, actions);
  }

  const actions: FileSettingsActions = {
    select(where) {
      isPickingOwn = where === 'own';
      check = null;
      const server = defaultFileServer(defaultServer);
      if (where === 'off') turnUploadsOff(store);
      if (where === 'public' && server) chooseFileServer(store, server.origin, 'default');
      draw();
    },
    useOwn(address) {
      try {
        const origin = chooseFileServer(store, address);
        isPickingOwn = false;
        check = { text: `Files you send go to ${serverHost(origin)}.`, isProblem: false };
      } catch (error) {
        const isRetired = (error as Error).message === RETIRED_STORAGE_TEXT;
        const text = isRetired
          ? `${RETIRED_STORAGE_TEXT} Choose another server.`
          : 'Type an address that starts with https://.';
        check = { text, isProblem: true };
      }
      draw();
    },
  };

  return () =>
    new Promise((resolve) => {
      isPickingOwn = false;
      check = null;
      draw();
      dialog.addEventListener('close', () => resolve(), { once: true });
      dialog.showModal();
    });
}
