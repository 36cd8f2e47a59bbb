import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { createPerson } from '../account/person.ts';
import { rememberedAccount } from '../account/remembered-account.ts';
import { createPendingMessageStore } from '../chat/outbox/pending-message-store.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import { createComposer } from '../room/composer/composer.ts';
import { createNewRoomSheet } from '../room/create/new-room-sheet.tsx';
import { createDoor } from '../room/door/show-door.ts';
import { createInviteDialog } from '../room/invite/invite-dialog.tsx';
import { createOpenLinkSheet } from '../room/link/open-link-sheet.tsx';
import { encodeShareFragment } from '../room/link/share-fragment.ts';
import { createLogScreen } from '../room/log/show-log.ts';
import { connectMainPane } from '../room/main-pane.ts';
import { createRoomScreen } from '../room/room-screen.ts';
import { createRoomStage } from '../room/state/room-stage.ts';
import { createWaysIn } from '../room/ways-in.ts';
import { createRoomList } from '../room-list/show-room-list.ts';
import { listRoomRecords } from '../room-records/saved-room.ts';
import { drawStart } from '../shell/start-view.tsx';
import type { Status } from '../shell/status-line.ts';
import { createDialogQueue } from '../ui/dialog-queue.ts';
import { takePageAddress } from './page-address.ts';
import { byId } from './page-elements.ts';

export type ChatPageNeeds = {
  /** Shared by all windows of the program. */
  readonly store: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  /** The program's servers. */
  readonly defaultRelays: readonly string[];
  /** What stands before the "#" of an invitation. */
  readonly linkBase: string;
  readonly clock: Clock;
  readonly window: Window & ExtensionHost;
  showStatus(status: Status): void;
};

const STORAGE_HOLD =
  'Your message is held because this browser could not save its state. Check local storage, then retry.';

/** Builds the page's parts and joins them up. Each owns what it holds; here stands only who hears of whom. */
export function createChatPage(needs: ChatPageNeeds) {
  const { store, tab, defaultRelays, linkBase, clock, window, showStatus } = needs;
  const { navigator } = window;
  const stage = createRoomStage();
  const dialogs = createDialogQueue(byId('actionDialog'));
  const openSocket = (url: string) => new WebSocket(url);
  const relays = new RelayConnections(store, defaultRelays, { openSocket, clock, random: Math.random });
  const person = createPerson({
    store,
    clock,
    window,
    menu: byId('accountHome'),
    dialog: byId('signInDialog'),
    showStatus,
  });
  const outbox = createPendingMessageStore({
    store: () => store,
    lock: (name, work) => navigator.locks.request(name, work) as Promise<Awaited<ReturnType<typeof work>>>,
    clock,
    connected: () => stage.shown?.joined?.transport.connected ?? false,
    activeRoom: () => stage.shown?.joined?.session.roomId ?? null,
    onChange: () => stage.shown?.announce('unsent'),
    onAcknowledged() {},
    onStorageHold: () => showStatus({ kind: 'problem', text: STORAGE_HOLD }),
  });

  const rooms = createWaysIn({ stage, person, store, clock, relays, defaultRelays, linkBase, showStatus });
  const leave = () => stage.show(null);
  const newRoom = createNewRoomSheet({
    dialog: byId('newRoomDialog'),
    needsName: () => person.name() === null,
    async start({ roomName, yourName }, signal) {
      person.rename(yourName);
      await rooms.start(roomName, signal);
      return null;
    },
  });
  const openLink = createOpenLinkSheet({
    dialog: byId('openLink'),
    open: (fragment) => rooms.open(`${linkBase}#${fragment}`),
  });
  const showInvitation = createInviteDialog(byId('inviteDialog'));
  function invite(): void {
    const access = stage.shown?.access;
    if (access) showInvitation({ link: `${linkBase}#${encodeShareFragment(access)}`, invitation: access.invitation });
  }

  const composer = createComposer(byId('chatForm'));
  const showLog = createLogScreen({
    viewport: byId('chatViewport'),
    log: byId('chatLog'),
    arrivals: byId('chatArrivals'),
    clock,
    invite,
  });
  const showRoom = createRoomScreen({
    bar: byId('roomBar'),
    outboxElement: byId('outbox'),
    showLog,
    composer,
    outbox,
    store,
    clock,
    dialogs,
    showStatus,
    leave,
    invite,
  });
  const drawDoor = createDoor({
    element: byId('identity'),
    clock,
    visitor: person.atDoor,
    confirmInRoom: dialogs.confirmInRoom,
    signIn: person.signIn,
    retry: rooms.retry,
    stop: leave,
    async join(room, { name, byNameAlone }) {
      person.rename(name);
      await rooms.join(room, { byNameAlone });
    },
  });
  const drawMainPane = connectMainPane({
    stage,
    shell: byId('shell'),
    start: byId('start'),
    roomArea: byId('roomArea'),
    drawDoor,
    entered(room) {
      if (!room.joined) return;
      showRoom(room, room.joined);
      showStatus({ kind: 'done', text: '' });
      drawList();
      if (window.matchMedia('(pointer: fine)').matches) composer.focus();
    },
  });
  const drawRows = createRoomList({
    element: byId('rooms'),
    clock,
    rooms: () => listRoomRecords(store),
    open: ({ link, title }) => rooms.open(link, title),
  });
  function drawList(): void {
    drawRows(stage.shown?.link ?? null);
    drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, listRoomRecords(store).length > 0);
  }

  const address = takePageAddress(window, tab, rooms);
  stage.onChange(() => {
    showStatus({ kind: 'done', text: '' });
    address.keep(stage.shown?.link ?? null);
    drawList();
  });
  const { account } = person;
  const participant = () => stage.shown?.joined?.session.participant;
  // whoever is in a room as the remembered person may sign in as that person again
  account.beforeEnd(() => {
    const isThemselves = !account.current && participant() === rememberedAccount(store)?.pubkey;
    return participant() === undefined || isThemselves ? null : 'Leave the room';
  });
  account.onChange(() => {
    const isSomebodyElse = account.current && participant() !== undefined && participant() !== account.current.pubkey;
    if (isSomebodyElse) leave();
    drawMainPane();
  });
  for (const id of ['newRoom', 'newMenuRoom'] as const) byId(id).addEventListener('click', newRoom);
  for (const id of ['homeOpenLink', 'newMenuLink'] as const) byId(id).addEventListener('click', openLink);
  window.addEventListener('online', () => {
    relays.reconnect();
    outbox.wake();
  });
  window.addEventListener('pagehide', () => outbox.close());
  window.addEventListener('beforeunload', (event) => {
    if (composer.holdsDrafts) event.preventDefault();
  });
  drawList();

  // rooms do not wait for the signer
  if (address.link) rooms.open(address.link);
  return { newRoom, openLink };
}
