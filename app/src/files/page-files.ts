import type { ChatMessage } from '../../../lib/chat/message.ts';
import { sweepUploadSpool } from '../../../lib/files/upload-spool.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { countWindows } from '../../../lib/storage/open-windows.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { saveFile } from '../../../lib/ui/save-file.ts';
import type { AccountContext } from '../account/account-context.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { Page } from '../open/page.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { copyText } from '../shell/copy-text.ts';
import type { AttachFlow, AttachNeeds } from './attach/attach-files.ts';
import { createAttachToRoom } from './attach/attach-to-room.ts';
import type { RoomStorage } from './group-storage/room-storage.ts';
import { storageNodeFor } from './group-storage/storage-node-list.ts';
import type { UploadHolds } from './group-storage/upload-holds.ts';
import { createWaitingFiles, type WaitingFiles } from './group-storage/waiting-files.ts';
import { isPrivateFile, type PrivateFiles } from './private-files.ts';
import { createDesktopViewer } from './received/desktop-viewer.ts';
import { forgetRetracted } from './received/forget-retracted.ts';
import { createFrameViewer } from './received/frame-viewer.tsx';
import { createOwnServer } from './received/own-server.ts';
import { createReceivedFile, type ReceivedFileNeeds } from './received/received-file.ts';
import { createReceivedFiles, type ReceiveFile } from './received/received-files.ts';
import { decodePicture } from './received/shown-picture.ts';
import { chooseFileServer, dropRetiredChoice } from './storage-plan.ts';
import { publicServerQuestion, roomFilesLine } from './where-files-go.ts';

/** The server to which the files of a room go. */
export type UploadServer = {
  readonly origin: string;
  /** Asks the person before the first use of a server that is only offered to them. False when they would rather not. */
  mayUse(): Promise<boolean>;
};

/** The files of one room, until it closes. */
export type RoomFiles = {
  /** The files of unsent messages that wait for the group's storage. */
  readonly waiting: WaitingFiles;
  /** Says in a sentence where files go; null where that is no question. */
  whereTheyGo(): string | null;
  /** Null where they go to no server, or elsewhere. */
  uploadServer(): UploadServer | null;
  /** The room says something else of that. */
  onChange(listener: () => void): () => void;
  /** The files of a message that is being written. */
  attach(draft: AttachNeeds['draft']): AttachFlow;
  /** Opens received files. */
  readonly receive: ReceiveFile;
  /** To be called with all messages of a conversation when these change. */
  heard(messages: readonly ChatMessage[]): void;
};

/** What opening a file needs of the room in which it was sent. */
type OfRoom = Pick<ReceivedFileNeeds, 'kept' | 'giveBack' | 'fetchFromGroup' | 'copy'>;

/** The page has enough to do while it starts. */
const SWEEP_AFTER_MS = 10_000;

export type PageFiles = {
  /** What an open room has of them. */
  of(room: OpenRoom, storage: RoomStorage | null, holds: UploadHolds): RoomFiles;
  /** Opens the files of a room that can only be read. Its group keeps none for this device any more. */
  receiveIn(room: Life, roomId: string, isOver: boolean): ReceiveFile;
};

/** `chooseServer` resolves when the person has chosen where files go. */
export function createPageFiles(
  { store, clock, defaultRelays, fileServers, keptFiles, window, dialogs, showStatus }: Page,
  account: AccountContext,
  chooseServer: () => Promise<void>,
  privateFiles: PrivateFiles,
): PageFiles {
  const { document, navigator, quendleDesktop: desktop } = window;
  const [defaultServer] = fileServers;
  const fetch: typeof globalThis.fetch = (...request) => window.fetch(...request);
  const viewerPage = `${import.meta.env.BASE_URL}attachment-frame.html`;
  clock.later(() => void sweepSpool(), SWEEP_AFTER_MS);
  /** Another window may have waited for days for the group's storage. */
  async function sweepSpool(): Promise<void> {
    if ((await countWindows(navigator)) === 1)
      await sweepUploadSpool(() => navigator.storage.getDirectory(), clock.nowMs());
  }

  const { attach, destination, giveBackFrom } = createAttachToRoom({
    store,
    clock,
    defaultRelays,
    fileServers,
    window,
    privateFiles,
    lostServer: dropRetiredChoice(store),
    chooseServer,
  });
  const receivedFiles = {
    fetch,
    clock,
    viewer: desktop ? createDesktopViewer(desktop) : createFrameViewer(document, viewerPage),
    decodePicture: (file: Blob) => decodePicture(document, file),
    save: (file: Blob, name: string) => saveFile(document, file, name),
    ownServer: createOwnServer({ store, defaultServer, clock, account, fetch }),
  };

  function receiveFor(room: Life, asked: OfRoom): ReceiveFile {
    const confirm = (question: Question) => dialogs.confirmInRoom(room, question);
    const received = createReceivedFiles((sent, onChange) =>
      createReceivedFile({ ...receivedFiles, ...asked, confirm }, sent, onChange),
    );
    room.onClose(received.close);
    return received.receive;
  }

  function of(room: OpenRoom, storage: RoomStorage | null, holds: UploadHolds): RoomFiles {
    const { say, person, session } = room;
    const { roomId, device } = session;
    const kept = keptFiles.of(roomId);
    const waiting = createWaitingFiles({ roomId, device, records: person.records, holds, storage });
    const receive = receiveFor(room, {
      kept,
      giveBack: giveBackFrom(room, storage),
      fetchFromGroup(attachment, signal) {
        const { url, sha256 } = attachment;
        if (isPrivateFile(attachment)) return privateFiles.download(roomId, attachment);
        const prefer = storage && storageNodeFor(storage.nodes ?? [], url, sha256);
        return prefer ? storage.group.get(sha256, { prefer, signal }) : null;
      },
      copy: (text) => void copyText(document, text).then(say),
    });
    // this one may have been forgotten, or another since
    room.onClose(() => holds.keepThoseOf((each) => loadSavedRoom(person.records, each) !== null));
    return {
      waiting,
      whereTheyGo: () => roomFilesLine(destination(room, storage)),
      uploadServer() {
        const to = destination(room, storage);
        if (to.kind !== 'server' && to.kind !== 'default') return null;
        const { origin } = to;
        return {
          origin,
          async mayUse() {
            const now = destination(room, storage);
            if (
              now.kind === 'default' &&
              now.origin === origin &&
              (await dialogs.confirmInRoom(room, publicServerQuestion(origin)))
            ) {
              chooseFileServer(store, origin, 'default');
            }
            const chosen = destination(room, storage);
            return chosen.kind === 'server' && chosen.origin === origin;
          },
        };
      },
      onChange: (listener) => storage?.onChange(listener) ?? (() => {}),
      attach: (draft) => attach(room, { storage, holds, waiting }, draft),
      receive,
      heard: forgetRetracted(kept),
    };
  }

  return {
    of,
    receiveIn: (room, roomId, isOver) =>
      receiveFor(room, {
        kept: keptFiles.of(roomId),
        giveBack: isOver ? null : async () => {},
        fetchFromGroup: () => null,
        copy: (text) => void copyText(document, text).then(showStatus),
      }),
  };
}
