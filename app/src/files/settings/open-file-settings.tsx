import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { chooseFileServer, defaultFileServer, RETIRED_STORAGE_TEXT, turnUploadsOff } from '../storage-plan.ts';
import { readFileSettings } from './file-settings-model.ts';
import { type FileSettingsActions, FileSettingsView, type ServerCheck } from './file-settings-view.tsx';

export type FileSettingsNeeds = {
  readonly store: DeviceStore;
  /** The program's own file server. */
  readonly defaultServer: string | undefined;
};

/** Lets the person choose where files go. Resolves when they have closed the sheet. */
export const openFileSettings = (document: Document, needs: FileSettingsNeeds): Promise<void> =>
  new Promise((resolve) => {
    const view = (sheet: Sheet) => fileSettingsIn(sheet, needs);
    openSheet(document, { id: 'fileSettings', label: 'fileSettingsTitle', focus: 'input:checked', view }).onClose(
      resolve,
    );
  });

function fileSettingsIn({ close, redraw }: Sheet, { store, defaultServer }: FileSettingsNeeds) {
  /** Chosen, but without an address yet: nothing is kept of it until there is one. */
  let isPickingOwn = false;
  let check: ServerCheck | null = null;

  const actions: FileSettingsActions = {
    close,
    select(where) {
      isPickingOwn = where === 'own';
      check = null;
      const server = defaultFileServer(defaultServer);
      if (where === 'off') turnUploadsOff(store);
      if (where === 'public' && server) chooseFileServer(store, server.origin, 'default');
      redraw();
    },
    useOwn(address) {
      try {
        const origin = chooseFileServer(store, address);
        isPickingOwn = false;
        check = { text: `Files you send go to ${serverHost(origin)}.`, isProblem: false };
      } catch (error) {
        check = { text: refusalText(error), isProblem: true };
      }
      redraw();
    },
  };

  return () => {
    const settings = readFileSettings(store, defaultServer);
    const selected = isPickingOwn ? 'own' : settings.selected;
    return <FileSettingsView {...settings} selected={selected} check={check} actions={actions} />;
  };
}

const refusalText = (error: unknown) =>
  messageOf(error) === RETIRED_STORAGE_TEXT
    ? `${RETIRED_STORAGE_TEXT} Choose another server.`
    : 'Type an address that starts with https://.';
