import type { Clock } from '../../../lib/flow/clock.ts';
import type { Listeners } from '../../../lib/flow/listeners.ts';
import type { Lock, LockIfFree } from '../../../lib/flow/lock.ts';
import type { SecondHand } from '../../../lib/flow/second-hand.ts';
import type { Desk } from '../../../lib/session/keeper/desk.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { LargeRecordStore } from '../../../lib/storage/large-records.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import type { AccountNetwork } from '../account/network/account-network.ts';
import type { RoomArchives } from '../archive/archive-streams.ts';
import type { NodeRooms } from '../home-node/node-rooms.ts';
import type { DeviceStore } from '../records/stores.ts';
import type { RelayConnections } from '../relays/relay-connections.ts';
import type { Status } from '../shell/status-line.ts';
import type { Attendance } from './attendance.ts';
import type { RoomStage } from './room-stage.ts';

/** What the window has for as long as it is open, whoever acts in it and whichever room they are in. */
export type Page = {
  readonly window: Window & ExtensionHost;
  readonly clock: Clock;
  /** Of the clock, for what changes every second. */
  readonly seconds: SecondHand;
  /** From 0 to below 1. */
  readonly random: () => number;
  /** Of everybody who uses this device, as it lies there. */
  readonly storage: KeyValueStore;
  /** What they share. */
  readonly store: DeviceStore;
  /** Held by one window of the program at a time. */
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
  /** Where one window of several answers for a room that the person keeps. `isOpen`: it is open in this one. */
  keeperDesk(roomId: string, isOpen: boolean): Desk;
  /** What may be reached. */
  readonly network: AccountNetwork;
  readonly relays: RelayConnections;
  /** The rooms that live on home nodes. */
  readonly nodes: NodeRooms;
  /** What this device keeps of each room. */
  readonly archives: RoomArchives;
  readonly stage: RoomStage;
  /** Told of each room that destroys itself now, and whether it was open in this window. */
  readonly destructs: Listeners<[roomId: string, wasOpen: boolean]>;
  readonly attendance: Attendance;
  readonly dialogs: DialogQueue;
  /** What grows with use, by account. */
  readonly largeRecords: LargeRecordStore;
  /** The program's own servers. */
  readonly defaultRelays: readonly string[];
  /** Where people's public profiles and lists are looked up. */
  readonly profileRelays: readonly string[];
  /** Offered for private messages. */
  readonly inboxRelays: readonly string[];
  /** Finds people by their names. */
  readonly searchRelay: string | undefined;
  readonly fileServers: readonly string[];
  readonly stunServers: readonly string[];
  /** Keeps short codes for room links. */
  readonly codeService: string | undefined;
  /** Where people read how to run an agent. */
  readonly agentGuide: string | undefined;
  /** Devices may pass on the calls of others. */
  readonly assist: boolean;
  /** At the end of a call its log is written to the console. */
  readonly callLog: boolean;
  /** What stands before the "#" of an invitation. */
  readonly linkBase: string;
  showStatus(status: Status): void;
};
