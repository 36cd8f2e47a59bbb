import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createDialogQueue, type DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { createStoredStreams } from '../archive/archive-store.ts';
import { createRoomArchives, type RoomArchives } from '../archive/archive-streams.ts';
import { createRoomArchive } from '../archive/room-archive.ts';
import { createRoomStage, type RoomStage } from '../open/room-stage.ts';
import { createDeviceStore, type DeviceStore } from '../records/stores.ts';
import type { Status } from '../shell/status-line.ts';
import { byId } from './page-elements.ts';

export type ChatPageNeeds = {
  /** What all windows of the program keep together. */
  readonly storage: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  /** The program's servers. */
  readonly defaultRelays: readonly string[];
  /** Where public profiles are looked up. */
  readonly profileRelays: readonly string[];
  /** The program's own. */
  readonly fileServers: readonly string[];
  /** What stands before the "#" of an invitation. */
  readonly linkBase: string;
  readonly clock: Clock;
  readonly window: Window & ExtensionHost;
  showStatus(status: Status): void;
  /** Whether the person is in the room on screen. */
  roomChanged(isOpen: boolean): void;
  /** Told the number of unread messages in all rooms. */
  unreadChanged(count: number): void;
};

/** What all parts of the page share. */
export type PageWorld = ChatPageNeeds & {
  /** What everybody at this device shares. */
  readonly store: DeviceStore;
  readonly stage: RoomStage;
  readonly dialogs: DialogQueue;
  /** What this device keeps of each room. */
  readonly archives: RoomArchives;
  /** Held by one window of the program at a time. */
  readonly lock: Lock;
  /** Takes the room off the screen. */
  leave(): void;
};

const NOT_ARCHIVED =
  'This device cannot save what is said in your rooms. Check its storage: what relays forget would be lost.';

export function createPageWorld(needs: ChatPageNeeds): PageWorld {
  const { clock, showStatus } = needs;
  const store = createDeviceStore(needs.storage);
  const stage = createRoomStage();
  const archive = createRoomArchive({
    clock,
    streams: createStoredStreams(),
    onStorageFailure: () => showStatus({ kind: 'problem', text: NOT_ARCHIVED, lasts: true }),
  });
  return {
    ...needs,
    store,
    stage,
    dialogs: createDialogQueue(byId('actionDialog')),
    archives: createRoomArchives(archive, store),
    lock: (name, work) => needs.window.navigator.locks.request(name, work) as ReturnType<typeof work>,
    leave: () => stage.show(null),
  };
}
