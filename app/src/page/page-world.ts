import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { Lock } from '../../../lib/storage/sealed-record-store.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { createRoomStage, type RoomStage } from '../room/state/room-stage.ts';
import type { Status } from '../shell/status-line.ts';
import { createDialogQueue, type DialogQueue } from '../ui/dialog-queue.ts';
import { byId } from './page-elements.ts';

export type ChatPageNeeds = {
  /** Shared by all windows of the program. */
  readonly store: KeyValueStore;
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
};

/** What all parts of the page share. */
export type PageWorld = ChatPageNeeds & {
  readonly stage: RoomStage;
  readonly dialogs: DialogQueue;
  /** Held by one window of the program at a time. */
  readonly lock: Lock;
  /** Takes the room off the screen. */
  leave(): void;
};

export function createPageWorld(needs: ChatPageNeeds): PageWorld {
  const stage = createRoomStage();
  return {
    ...needs,
    stage,
    dialogs: createDialogQueue(byId('actionDialog')),
    lock: (name, work) => needs.window.navigator.locks.request(name, work) as ReturnType<typeof work>,
    leave: () => stage.show(null),
  };
}
