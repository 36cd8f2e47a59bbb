import { sweepUploadSpool } from '../../../lib/files/upload-spool.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import type { AccountContext } from '../account/account-context.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { Page } from '../open/page.ts';
import { copyText } from '../shell/copy-text.ts';
import type { AttachFlow, AttachNeeds } from './attach/attach-files.ts';
import { createAttachToRoom } from './attach/attach-to-room.ts';
import { createDesktopViewer } from './received/desktop-viewer.ts';
import { createFrameViewer } from './received/frame-viewer.tsx';
import { createOwnServer } from './received/own-server.ts';
import { createReceivedFile } from './received/received-file.ts';
import { createReceivedFiles, type ReceiveFile } from './received/received-files.ts';
import { saveFile } from './received/save-file.ts';
import { dropRetiredChoice } from './storage-plan.ts';

/** The files of one room, until it closes. */
export type RoomFiles = {
  /** Those that go with a message which is being written. */
  attach(draft: AttachNeeds['draft']): AttachFlow;
  /** Those that came. */
  readonly receive: ReceiveFile;
};

/** The page has enough to do while it starts. */
const SWEEP_AFTER_MS = 10_000;

/** Gives what each open room has of it. `chooseServer` resolves when the person has chosen where files go. */
export function createPageFiles(
  { store, clock, fileServers, window }: Page,
  account: AccountContext,
  chooseServer: () => Promise<void>,
): (room: OpenRoom) => RoomFiles {
  const { document, navigator, quendleDesktop: desktop } = window;
  const [defaultServer] = fileServers;
  const fetch: typeof globalThis.fetch = (...request) => window.fetch(...request);
  const viewerPage = `${import.meta.env.BASE_URL}attachment-frame.html`;
  clock.later(() => void sweepUploadSpool(() => navigator.storage.getDirectory(), clock.nowMs()), SWEEP_AFTER_MS);

  const attachToRoom = createAttachToRoom({
    ...{ store, clock, defaultServer, window },
    lostServer: dropRetiredChoice(store),
    chooseServer,
  });
  const receivedFiles = {
    fetch,
    viewer: desktop ? createDesktopViewer(desktop) : createFrameViewer(document, viewerPage),
    save: (file: Blob, name: string) => saveFile(document, file, name),
    ownServer: createOwnServer({ store, defaultServer, clock, account, fetch }),
  };

  return (room) => {
    const { page, say } = room;
    const asked = {
      confirm: (question: Question) => page.dialogs.confirmInRoom(room, question),
      copy: (text: string) => void copyText(document, text).then(say),
    };
    const received = createReceivedFiles((sent, onChange) =>
      createReceivedFile({ ...receivedFiles, ...asked }, sent, onChange),
    );
    room.onClose(received.close);
    return { attach: (draft) => attachToRoom(room, draft), receive: received.receive };
  };
}
