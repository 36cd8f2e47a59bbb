import { wipe } from '../../../../lib/crypto/bytes.ts';
import { fetchWithProgress } from '../../../../lib/files/fetch-with-progress.ts';
import { spoolOnDisk } from '../../../../lib/files/upload-spool.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { chooseFileServer, type FileDestination, fileStoragePlan } from '../storage-plan.ts';
import { recordUpload } from '../upload-records.ts';
import { type AttachFlow, type AttachNeeds, createAttachFlow } from './attach-files.ts';
import { askForExistingFile } from './existing-file-sheet.tsx';
import { findExistingFile } from './file-event.ts';
import { createUpload } from './upload-file.ts';

export type AttachToRoomNeeds = {
  /** Holds the choice of a file server. */
  readonly store: DeviceStore;
  readonly clock: Clock;
  /** The program's own file server. */
  readonly defaultServer: string | undefined;
  chooseServer(): Promise<void>;
  /** The server that the person had chosen keeps no files any more. */
  readonly lostServer: boolean;
  readonly window: Window;
};

export type AttachToRoom = (room: OpenRoom, draft: AttachNeeds['draft']) => AttachFlow;

/** Joins up what the files of a room's messages need of the page. */
export function createAttachToRoom({ store, clock, defaultServer, window, ...needs }: AttachToRoomNeeds): AttachToRoom {
  const destination = (): FileDestination =>
    fileStoragePlan({ store, roomUsesYarnel: false, deployerDefault: defaultServer });

  return (room, draft) => {
    const { session, transport } = room;
    const { roomId } = session;
    const { records } = room.person;
    const upload = createUpload({
      clock,
      // what cleans files is large, and most messages have none
      clean: async (file, signal) => (await import('../clean.ts')).cleanMetadataOnce(file, signal),
      createSpool: spoolOnDisk,
      fetchWithProgress,
      sign(event) {
        const deviceSk = roomDeviceKey(records, roomId, nowSeconds(clock));
        try {
          return signEvent(event, deviceSk);
        } finally {
          wipe(deviceSk);
        }
      },
      publish: (event) => transport.publish(event),
      endsAt: room.access?.endsAt ?? null,
      allows(origin) {
        const now = destination();
        return now.kind === 'server' && now.origin === origin;
      },
      remember: (uploaded) => recordUpload(records, roomId, uploaded),
    });
    return createAttachFlow({
      ...{ draft, destination, upload, clock, signal: room.signal },
      lostServer: needs.lostServer,
      chooseServer: needs.chooseServer,
      askForExisting: () =>
        askForExistingFile(window.document, room, (query, signal) =>
          findExistingFile(query, { transport, clock }, signal),
        ),
      chooseDefault: (origin) => void chooseFileServer(store, origin, 'default'),
      isOnline: () => window.navigator.onLine,
    });
  };
}
