import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nextServer } from '../../../../lib/files/blossom-address.ts';
import { fetchWithProgress } from '../../../../lib/files/fetch-with-progress.ts';
import { spoolOnDisk } from '../../../../lib/files/upload-spool.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { isCutOff } from '../cut-off.ts';
import type { RoomStorage } from '../group-storage/room-storage.ts';
import type { UploadHolds } from '../group-storage/upload-holds.ts';
import type { WaitingFiles } from '../group-storage/waiting-files.ts';
import type { PrivateFiles } from '../private-files.ts';
import { chooseFileServer, type FileDestination, fileStoragePlan } from '../storage-plan.ts';
import { readUploadRecords, recordUpload } from '../upload-records.ts';
import { type AttachFlow, type AttachNeeds, createAttachFlow, type UploadFile } from './attach-files.ts';
import { askForExistingFile } from './existing-file-sheet.tsx';
import { findExistingFile } from './file-event.ts';
import { createGiveBack, type GiveBack, type GiveBackNeeds } from './give-back.ts';
import { createUpload, type UploadNeeds } from './upload-file.ts';
import { createGroupUpload } from './upload-to-group.ts';

export type AttachToRoomNeeds = {
  /** Holds the choice of a file server. */
  readonly store: DeviceStore;
  readonly clock: Clock;
  /** The program's own relays. */
  readonly defaultRelays: readonly string[];
  /** Those of the program. The first one is the default, and the others are offered when it refuses a file. */
  readonly fileServers: readonly string[];
  chooseServer(): Promise<void>;
  /** For rooms that go over a home server. */
  readonly privateFiles: PrivateFiles;
  /** The server that the person had chosen keeps no files any more. */
  readonly lostServer: boolean;
  readonly window: Window;
};

/** Of a room whose group may have computers of its own. */
export type GroupFiles = {
  /** Null in a room in which nobody could name any. */
  readonly storage: RoomStorage | null;
  readonly holds: UploadHolds;
  readonly waiting: WaitingFiles;
};

export type AttachToRoom = {
  /** Where files of the room go now. */
  destination(room: Pick<OpenRoom, 'access' | 'transport' | 'home'>, storage: RoomStorage | null): FileDestination;
  attach(room: OpenRoom, group: GroupFiles, draft: AttachNeeds['draft']): AttachFlow;
  /** Gives servers back what they have lost of this device's files in the room. */
  giveBackFrom(room: OpenRoom, storage: RoomStorage | null): GiveBack;
};

/** Joins up what the files of a room's messages need of the page. */
export function createAttachToRoom({ store, clock, fileServers, window, ...needs }: AttachToRoomNeeds): AttachToRoom {
  const destination: AttachToRoom['destination'] = ({ access, transport, home }, storage) =>
    home && !home.room.node.existing
      ? { kind: 'off', reason: 'on-node' }
      : fileStoragePlan({
          store,
          roomUsesYarnel: Boolean(transport.ownRelay),
          isCutOff: isCutOff(needs, access),
          deployerDefault: fileServers[0],
          roomStorage: storage?.nodes ? { nodes: storage.nodes } : null,
        });

  /** By what servers take files of the room from this device. */
  const leaveOf = (room: OpenRoom, storage: RoomStorage | null): Pick<GiveBackNeeds, 'sign' | 'endsAt' | 'allows'> => ({
    sign(event, key = room.session.device) {
      const deviceSk = roomDeviceKey(room.person.records, room.session.roomId, nowSeconds(clock), key);
      try {
        return signEvent(event, deviceSk);
      } finally {
        wipe(deviceSk);
      }
    },
    endsAt: room.access?.endsAt ?? null,
    allows(origin) {
      const now = destination(room, storage);
      return now.kind === 'server' && now.origin === origin;
    },
  });

  function createUploads(room: OpenRoom, { storage, holds }: GroupFiles): UploadFile {
    const { page, session, transport } = room;
    const { roomId, participant, device } = session;
    const { records } = room.person;
    const needsOfBoth = {
      // what cleans files is large, and most messages have none
      clean: async (file: File, signal: AbortSignal) => (await import('../clean.ts')).cleanMetadataOnce(file, signal),
      createSpool: spoolOnDisk,
      fetchWithProgress,
      remember: (uploaded: Parameters<UploadNeeds['remember']>[0]) => recordUpload(records, roomId, uploaded, device),
      keep: (sha256: string, envelope: Blob) => page.keptFiles.of(roomId).keep(sha256, envelope, participant),
    };
    const toServer = createUpload({
      ...needsOfBoth,
      clock,
      ...leaveOf(room, storage),
      publish: room.access?.policy?.quiet ? null : (event) => transport.publish(event),
    });
    const toGroup = storage && createGroupUpload({ ...needsOfBoth, roomId, storage, holds });
    return async (file, place, order) => {
      if ('origin' in place) return { attachment: await toServer(file, { ...order, origin: place.origin }) };
      if (place.kind === 'yarnel') {
        return { attachment: await needs.privateFiles.upload(room, file, order, needsOfBoth) };
      }
      if (!toGroup) throw new Error('This room does not name storage of its own.');
      return toGroup(file, order);
    };
  }

  return {
    destination,
    giveBackFrom: (room, storage) =>
      createGiveBack({
        ...leaveOf(room, storage),
        clock,
        fetch: (...request) => window.fetch(...request),
        signal: room.signal,
        uploads: () => readUploadRecords(room.person.records, room.session.roomId),
      }),
    attach(room, group, draft) {
      const { transport } = room;
      const { storage, waiting } = group;
      // what is written there says where its files go
      if (storage) room.onClose(storage.onChange(() => draft.keepFiles(draft.files)));
      return createAttachFlow({
        draft,
        waiting,
        clock,
        signal: room.signal,
        destination: () => destination(room, storage),
        upload: createUploads(room, group),
        lostServer: needs.lostServer,
        chooseServer: needs.chooseServer,
        askForExisting: () =>
          askForExistingFile(window.document, room, (query, signal) =>
            findExistingFile(query, { transport, clock }, signal),
          ),
        chooseDefault: (origin) => void chooseFileServer(store, origin, 'default'),
        nextServer: (origin) => nextServer(origin, fileServers),
        chooseNamed: (origin) => void chooseFileServer(store, origin),
        isOnline: () => window.navigator.onLine,
      });
    },
  };
}
