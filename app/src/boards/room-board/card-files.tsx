import type { RoomBoardFiles, UploadedFile } from '../../../../lib/board/room-frame.ts';
import { parseAttachmentRef } from '../../../../lib/chat/attachments.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { EMPTY_TRAY, type FileTray } from '../../files/attach/file-tray.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import { AttachmentBlock } from '../../files/received/attachment-block.tsx';
import type { FileDestination } from '../../files/storage-plan.ts';
import { CUT_OFF, publicServerQuestion } from '../../files/where-files-go.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomBoardFileServer, roomBoardPrivateServer } from './file-places.ts';

const DECLINED = 'Not attached. Nothing is uploaded until you have said where files may go.';
const CHANGED = 'Not attached. Where files go changed while you were asked.';
const GROUP_IS_AWAY = 'None of the group’s computers could take this file just now. Nothing was attached.';
const CANNOT_OPEN = 'This file cannot be opened: its address is not one this room reads.';

/** Files on the cards of a room's board go where those of its messages go. */
export function createCardFiles(room: OpenRoom, files: Pick<RoomFiles, 'attach' | 'receive'>): RoomBoardFiles {
  const { page, say } = room;
  /** One question a server, for all files that wait for it. */
  const asked = new Map<string, Promise<boolean>>();

  function mayGoTo(origin: string): Promise<boolean> {
    const before = asked.get(origin);
    if (before) return before;
    const answer = page.dialogs.confirmInRoom(room, publicServerQuestion(origin)).finally(() => asked.delete(origin));
    asked.set(origin, answer);
    return answer;
  }

  return {
    async add(file, signal, progress, wanted) {
      let tray: FileTray = EMPTY_TRAY;
      const flow = files.attach({
        get files() {
          return tray;
        },
        keepFiles(next) {
          tray = next;
          const [going] = next.files;
          if (going?.state === 'uploading') progress(`${going.progress.step}…`);
        },
      });
      if (wanted !== undefined) await flow.sendTo(wanted);
      const first = flow.destination;
      if (first.kind === 'default') {
        progress('Waiting for you to say where files may go…');
        if (!(await mayGoTo(first.origin))) throw new Error(DECLINED);
        const now = flow.destination;
        if (now.kind === 'default' && now.origin !== first.origin) throw new Error(CHANGED);
      }
      const refusal = refusalOf(flow.destination);
      if (refusal) throw new Error(refusal);

      const drop = () => {
        for (const { source } of tray.files) flow.remove(source);
      };
      signal.throwIfAborted();
      signal.addEventListener('abort', drop);
      flow.add([file]);
      const isUp = await flow.finish();
      signal.removeEventListener('abort', drop);
      signal.throwIfAborted();
      const [done] = tray.files;
      if (!isUp || done?.state !== 'ready') {
        const { text = `${file.name} was not attached.`, nextServer } = tray.problem ?? {};
        throw Object.assign(new Error(text), { nextServer });
      }
      if (done.waits) {
        drop();
        throw new Error(GROUP_IS_AWAY);
      }
      const { url, sha256, key, name = file.name, type = '', size = file.size } = done.attachment;
      const server = roomBoardFileServer(url, sha256) ?? roomBoardPrivateServer(url, sha256);
      if (!server) throw new Error(unnamedPlace(flow.destination));
      return {
        hash: sha256,
        key,
        name,
        type,
        size: Math.max(1, file.size),
        encryptedSize: Math.max(1, size),
        servers: [server],
      };
    },
    open(file) {
      const attachment = attachmentOf(file);
      if (!attachment) {
        say({ kind: 'problem', text: CANNOT_OPEN });
        return;
      }
      openSheet(page.window.document, {
        id: 'boardFileDialog',
        label: 'boardFileTitle',
        life: room,
        view: (sheet) => (
          <SheetPage id="boardFileTitle" title="File on a card" close={() => sheet.close()}>
            <AttachmentBlock attachment={attachment} sender="whoever attached it to the card" receive={files.receive} />
          </SheetPage>
        ),
      });
    },
  };
}

function refusalOf(destination: FileDestination): string | null {
  if (destination.kind === 'withdrawn') return 'This group has no storage right now. Nothing was attached.';
  if (destination.kind !== 'off') return null;
  if (destination.reason === 'cut-off') return CUT_OFF;
  return destination.reason === 'chosen'
    ? 'File uploads are off on this device. Turn them on in Settings, under Privacy, then try again.'
    : 'This app has no file server set. Choose one in Settings, under Privacy, then try again.';
}

function unnamedPlace({ kind }: FileDestination): string {
  const places: Partial<Record<FileDestination['kind'], string>> = {
    group: 'The group’s storage kept',
    yarnel: 'This room’s Yarnel kept',
  };
  const whose = places[kind];
  const what = whose ? `${whose} this file at` : 'This room’s file server has';
  return `${what} an address a card cannot carry. Share the file in the chat instead.`;
}

/** Null where the room does not read from there. */
function attachmentOf({ hash, key, name, type, encryptedSize, servers }: UploadedFile) {
  const [server = ''] = servers;
  const isPrivate = servers.length === 1 && roomBoardPrivateServer(server + hash, hash) !== null;
  if (!isPrivate && !server.startsWith('https://')) return null;
  return parseAttachmentRef({ url: server + hash, sha256: hash, key, name, type, size: encryptedSize });
}
