import { type Endpoints, PUBLIC_WEB_HOST } from '../../../lib/config/endpoints.ts';
import { createKeptFileStore } from '../../../lib/files/kept-files.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { offer } from '../../../lib/flow/parts.ts';
import { createSecondHand } from '../../../lib/flow/second-hand.ts';
import { webOriginOf } from '../../../lib/links/own-links.ts';
import { checksOnThreads } from '../../../lib/nostr/checks-ahead.ts';
import { createDesk } from '../../../lib/session/keeper/desk.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { DATABASE_TOO_NEW, TOO_NEW } from '../../../lib/storage/open-database.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import { followNewerVersion } from '../../../lib/ui/newer-version.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { createAccountNetwork, NETWORK_RECORD } from '../account/network/account-network.ts';
import { createStoredStreams } from '../archive/archive-store.ts';
import { createRoomArchives } from '../archive/archive-streams.ts';
import { createRoomArchive } from '../archive/room-archive.ts';
import { createNodeRooms } from '../home-node/node-rooms.ts';
import type { FollowedRoutes } from '../home-server/follow-routes.ts';
import type { WindowHome } from '../home-server/window-home.ts';
import { followAttendance } from '../open/attendance.ts';
import type { Page } from '../open/page.ts';
import { createRoomStage } from '../open/room-stage.ts';
import { createDeviceStore } from '../records/stores.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import type { Status } from '../shell/status-line.ts';

export type PageNeeds = {
  /** What all windows of the program keep together. */
  readonly storage: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  /** Whether a full disk has not taken what stands in such records now. */
  wouldLose(isMeant: (key: string) => boolean): boolean;
  /** The program's servers. Null when their list cannot be read. */
  readonly endpoints: Endpoints | null;
  readonly routes: FollowedRoutes;
  readonly textSize: TextSizeSetting;
  readonly clock: Clock;
  readonly window: Window & ExtensionHost;
  showStatus(status: Status): void;
};

export const pageNeeds = offer<Page, PageNeeds>('needs of the page');

/** Saved rooms are found by their links, so these are written with one address, whatever the page runs on. */
const LINK_BASE = `https://${PUBLIC_WEB_HOST}/j/`;

const NOT_ARCHIVED =
  'This device cannot save what is said in your rooms. Check its storage: what relays forget would be lost.';

const WRONG_CLOCK = 'This computer’s clock seems to be wrong. Until it is right, others may not see you here.';

/** Opens what the window has for as long as it is open. */
export function createPage(needs: PageNeeds, { routes }: WindowHome, isVerifiedBox: (url: string) => boolean): Page {
  const { storage, endpoints, clock, window, showStatus } = needs;
  const defaultRelays = endpoints?.relays ?? [];
  const { document } = window;
  const store = createDeviceStore(storage);
  const random = Math.random;
  const isVisible = () => document.visibilityState === 'visible';
  const network = createAccountNetwork({
    store,
    load: (...request) => window.fetch(...request),
    byDefault: import.meta.env.ACCOUNT_NETWORK_DEFAULT === 'private-invitations' ? 'private-invitations' : 'nostr',
  });
  const stage = createRoomStage();
  const largeRecords = createLargeRecordStore();
  const openSocket = (url: string) => new WebSocket(url);
  const nodes = createNodeRooms({
    clock,
    random,
    openSocket,
    largeRecords,
    load: (...request) => window.fetch(...request),
    openRelays: (urls) => relays.pool('lookup', urls),
  });
  const relays = new RelayConnections(store, defaultRelays, {
    clock,
    random,
    isVisible,
    network,
    isVerifiedBox,
    routeRoom: (id, open, end) => nodes.pool(id) ?? routes.pool(id, open, end),
    shownRoom: () => stage.shown?.access?.roomId ?? null,
    clockDoubted: (isWrong) => showStatus({ kind: 'problem', text: isWrong ? WRONG_CLOCK : '', lasts: 'clock' }),
    openSocket,
    checksAhead: checksOnThreads(clock),
  });
  const archive = createRoomArchive({
    clock,
    streams: createStoredStreams(),
    isPrivate: routes.isPrivate,
    onStorageFailure: (isFailing) =>
      showStatus({ kind: 'problem', text: isFailing ? NOT_ARCHIVED : '', lasts: 'history' }),
  });

  const dialogs = createDialogQueue(document);
  followNewerVersion(window, { dialogs });
  window.addEventListener(DATABASE_TOO_NEW, () => showStatus({ kind: 'problem', text: TOO_NEW, lasts: 'version' }));
  window.addEventListener('online', () => relays.reconnect());
  window.addEventListener('storage', ({ key }) => key === NETWORK_RECORD && network.refresh());
  // what happened to the connections while nobody looked
  document.addEventListener('visibilitychange', () => isVisible() && void relays.probeAll());
  window.addEventListener('pageshow', ({ persisted }) => persisted && void relays.probeAll());
  return {
    window,
    clock,
    random,
    storage,
    store,
    network,
    relays,
    nodes,
    showStatus,
    defaultRelays,
    profileRelays: endpoints?.profileRelays ?? defaultRelays,
    inboxRelays: endpoints?.inboxRelays ?? defaultRelays,
    searchRelay: endpoints?.searchRelay ?? defaultRelays[0],
    fileServers: endpoints?.fileServers ?? [],
    stunServers: endpoints?.stunServers ?? [],
    codeService: endpoints?.meetingCodes,
    agentGuide: endpoints?.agentGuide,
    signerApp: endpoints?.signerApp,
    zaps: endpoints?.zaps,
    assist: endpoints?.assist === true,
    callLog: endpoints?.callLog === true,
    linkBase: LINK_BASE,
    webOrigin: webOriginOf(window.location.origin, endpoints?.host),
    largeRecords,
    keptFiles: createKeptFileStore({ clock }),
    seconds: createSecondHand(clock),
    archives: createRoomArchives(archive, store, clock),
    stage,
    attendance: followAttendance(window, clock),
    dialogs,
    destructs: createListeners('self-destruct'),
    lock: (name, work, mode = 'exclusive') =>
      window.navigator.locks.request(name, { mode }, work) as ReturnType<typeof work>,
    keeperDesk: (roomId, isOpen) => createDesk(window.navigator.locks, roomId, isOpen),
    lockIfFree: (name, work) =>
      window.navigator.locks.request(name, { ifAvailable: true }, (lock) => lock && work()) as ReturnType<typeof work>,
  };
}
