import { sweepUploadSpool } from '../../../lib/files/upload-spool.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { AccountContext } from '../account/account-context.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import { type AttachToRoom, createAttachToRoom } from './attach/attach-to-room.ts';
import { createDesktopViewer } from './received/desktop-viewer.ts';
import { createFrameViewer } from './received/frame-viewer.tsx';
import { createOwnServer } from './received/own-server.ts';
import type { ReceivedFileNeeds } from './received/received-file.ts';
import { saveFile } from './received/save-file.ts';
import { openFileSettings } from './settings/open-file-settings.tsx';
import { dropRetiredChoice } from './storage-plan.ts';

export type PageFilesNeeds = {
  /** Shared by everybody at this device. */
  readonly store: DeviceStore;
  /** Those of whoever acts here. */
  records(): PersonStore;
  readonly account: AccountContext;
  readonly clock: Clock;
  /** The program's own. */
  readonly fileServers: readonly string[];
  readonly window: Window;
};

/** What the rooms of a page need for files that are sent and received. */
export type PageFiles = {
  readonly attachToRoom: AttachToRoom;
  readonly receivedFiles: Pick<ReceivedFileNeeds, 'fetch' | 'viewer' | 'save' | 'ownServer'>;
};

/** The page has enough to do while it starts. */
const SWEEP_AFTER_MS = 10_000;

export function createPageFiles(needs: PageFilesNeeds): PageFiles {
  const { store, records, account, clock, fileServers, window } = needs;
  const { document, navigator, quendleDesktop: desktop } = window;
  const [defaultServer] = fileServers;
  const fetch: typeof globalThis.fetch = (...request) => window.fetch(...request);
  const viewerPage = `${import.meta.env.BASE_URL}attachment-frame.html`;
  clock.later(() => void sweepUploadSpool(() => navigator.storage.getDirectory(), clock.nowMs()), SWEEP_AFTER_MS);

  return {
    attachToRoom: createAttachToRoom({
      ...{ store, records, clock, defaultServer, window },
      lostServer: dropRetiredChoice(store),
      chooseServer: () => openFileSettings(document, { store, defaultServer }),
    }),
    receivedFiles: {
      fetch,
      viewer: desktop ? createDesktopViewer(desktop) : createFrameViewer(document, viewerPage),
      save: (file, name) => saveFile(document, file, name),
      ownServer: createOwnServer({ store, defaultServer, clock, account, fetch }),
    },
  };
}
