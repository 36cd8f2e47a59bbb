import type { Endpoints } from '../../../lib/config/endpoints.ts';
import type { KeptFileStore } from '../../../lib/files/kept-files.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Listeners } from '../../../lib/flow/listeners.ts';
import type { Lock, LockIfFree } from '../../../lib/flow/lock.ts';
import type { SecondHand } from '../../../lib/flow/second-hand.ts';
import type { WebOrigin } from '../../../lib/links/own-links.ts';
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

/** What the window has for as long as it is open, for every person and every room. */
export type Page = {
  readonly window: Window & ExtensionHost;
  readonly clock: Clock;
  /** Ticks with the clock, for all that changes every second. */
  readonly seconds: SecondHand;
  /** Gives a number from 0 to below 1. */
  readonly random: () => number;
  /** The records of all people who use this device, as they lie there. */
  readonly storage: KeyValueStore;
  /** The records that all people at this device share. */
  readonly store: DeviceStore;
  /** Lets one window of the program at a time do a piece of work. */
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
  /**
   * Agrees with the other windows which of them answers for a room that the person keeps. `isOpen`: the room is open in this one.
   */
  keeperDesk(roomId: string, isOpen: boolean): Desk;
  /** Knows which networks the account may use. */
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
  /** Records that grow with use, by account. */
  readonly largeRecords: LargeRecordStore;
  /** Copies of files, by room. */
  readonly keptFiles: KeptFileStore;
  /** The program's own relays. */
  readonly defaultRelays: readonly string[];
  /** Where people's public profiles and lists are looked up. */
  readonly profileRelays: readonly string[];
  /** Relays that people are offered for their private messages. */
  readonly inboxRelays: readonly string[];
  /** The relay that finds people by their names. */
  readonly searchRelay: string | undefined;
  readonly fileServers: readonly string[];
  readonly stunServers: readonly string[];
  /** The service that keeps short codes for room links. */
  readonly codeService: string | undefined;
  /** The page that explains how to run an agent. */
  readonly agentGuide: string | undefined;
  /** The web application in which people can keep their key. What needs it is offered only where there is one. */
  readonly signerApp: string | undefined;
  /** People who have sent sats there wear a ring around their picture. */
  readonly zaps: Endpoints['zaps'];
  /** Whether devices may pass on the calls of others. */
  readonly assist: boolean;
  /** Whether the log of a call is written to the console at its end. */
  readonly callLog: boolean;
  /** What stands before the "#" of an invitation, as it is kept and told to other programs. */
  readonly linkBase: string;
  /** What people get of a link depends on it (`lib/links/own-links.ts`). */
  readonly webOrigin: WebOrigin;
  showStatus(status: Status): void;
};
