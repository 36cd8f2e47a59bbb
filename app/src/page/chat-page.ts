import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';
import { hasNip07 } from '../../../obrin-login/src/nip07-signer.ts';
import { createAccountContext } from '../account/account-context.ts';
import { drawAccount } from '../account/account-view.tsx';
import { guestName, saveGuestName } from '../account/guest-name.ts';
import { createPageLogin } from '../account/page-login.ts';
import { rememberedAccount } from '../account/remembered-account.ts';
import { savedSignerRestore } from '../account/restore-saved-signer.ts';
import { createSignIn, createSignOut } from '../account/sign-in.ts';
import { createPendingMessageStore } from '../chat/outbox/pending-message-store.ts';
import type { Lock } from '../chat/outbox/saved-messages.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import { createComposer } from '../room/composer/composer.ts';
import { createRoomFlow } from '../room/create/create-room.ts';
import { createNewRoomSheet } from '../room/create/new-room-sheet.tsx';
import { createDoor } from '../room/door/show-door.ts';
import { createInviteDialog } from '../room/invite/invite-dialog.tsx';
import { createJoinFlow } from '../room/join/join-room.ts';
import { hasPass, wayBackIn } from '../room/join/who-goes-in.ts';
import { createLoadLink } from '../room/link/load-link.ts';
import { createOpenLinkSheet } from '../room/link/open-link-sheet.tsx';
import { encodeShareFragment } from '../room/link/share-fragment.ts';
import { createLogScreen } from '../room/log/show-log.ts';
import { connectMainPane } from '../room/main-pane.ts';
import { createRoomScreen } from '../room/room-screen.ts';
import type { RoomAccess } from '../room/state/room-context.ts';
import { createRoomStage } from '../room/state/room-stage.ts';
import { createOpenFlow } from '../room/switch/open-room.ts';
import { createRoomList } from '../room-list/show-room-list.ts';
import { listRoomRecords } from '../room-records/saved-room.ts';
import { roomTitle } from '../room-records/saved-rooms.ts';
import { drawStart } from '../shell/start-view.tsx';
import type { Status } from '../shell/status-line.ts';
import { createDialogQueue } from '../ui/dialog-queue.ts';
import { byId } from './by-id.ts';
import { takePageAddress } from './page-address.ts';

export type ChatPageNeeds = {
  /** Shared by all windows of the program. */
  readonly store: KeyValueStore;
  /** This window's own. */
  readonly tab: KeyValueStore;
  /** The program's servers. */
  readonly relays: readonly string[];
  /** What stands before the "#" of an invitation. */
  readonly linkBase: string;
  readonly clock: Clock;
  readonly window: Window & ExtensionHost;
  showStatus(status: Status): void;
};

const MOVED = 'This room has moved to a new key. Waiting for a member to bring this device up to date.';
const STORAGE_HOLD =
  'Your message is held because this browser could not save its state. Check local storage, then retry.';

/** Builds the page's parts and joins them up. Each owns what it holds; here stands only who hears of whom. */
export function createChatPage({ store, tab, linkBase, clock, window, showStatus, ...needs }: ChatPageNeeds) {
  const { navigator } = window;
  const stage = createRoomStage();
  const dialogs = createDialogQueue(byId('actionDialog') as HTMLDialogElement);
  const relays = new RelayConnections(store, needs.relays, {
    openSocket: (url) => new WebSocket(url),
    clock,
    random: Math.random,
  });
  window.addEventListener('online', () => relays.reconnect());

  // who the person is
  const account = createAccountContext();
  const identity = { account, store, clock };
  const ownName = () => guestName(store);
  function call(name: string | null): void {
    if (name === null) return;
    saveGuestName(store, name);
    drawPerson();
  }
  const login = createPageLogin({
    ...{ store, clock, host: window, origin: window.location.origin },
    dialog: byId('signInDialog') as HTMLDialogElement,
  });
  const say = showStatus;
  const signerRestored = savedSignerRestore({ account, store, host: window, clock });
  const signIn = createSignIn({ account, store, login, say });
  const signOut = createSignOut({ account, store, say });
  const report = (work: Promise<unknown>) =>
    void work.catch((error) =>
      showStatus({ kind: 'problem', text: error instanceof Error ? error.message : String(error) }),
    );
  const isWaitingForSigner = () =>
    !account.current && stage.shown?.joined?.session.participant === rememberedAccount(store)?.pubkey;
  account.beforeEnd(() => (stage.shown?.joined && !isWaitingForSigner() ? 'Leave the room' : null));

  // what is written
  const lock: Lock = (name, work) => navigator.locks.request(name, work) as ReturnType<typeof work> & Promise<never>;
  const outbox = createPendingMessageStore({
    ...{ store: () => store, lock, clock },
    connected: () => stage.shown?.joined?.transport.connected ?? navigator.onLine,
    activeRoom: () => stage.shown?.joined?.session.roomId ?? null,
    onChange: () => stage.shown?.announce('unsent'),
    onAcknowledged() {},
    onStorageHold: () => showStatus({ kind: 'problem', text: STORAGE_HOLD }),
  });
  window.addEventListener('online', () => outbox.wake());
  window.addEventListener('pagehide', () => outbox.close());

  // the way into a room
  const openPool = ({ roomId, relays: named }: RoomAccess) => {
    relays.setRoomRelays(roomId, { fixed: named });
    return relays.pool(`room:${roomId}`, named);
  };
  const onMoved = () => showStatus({ kind: 'problem', text: MOVED });
  const join = createJoinFlow({ ...identity, signerRestored, openPool, ownName, onMoved });
  const loadLink = createLoadLink({
    ...{ store, clock, defaultRelays: needs.relays },
    openPool: (hints) => relays.pool('lookup', hints),
    say: (text) => showStatus({ kind: 'progress', text }),
  });
  const opening = createOpenFlow({
    ...{ stage, store, loadLink, join },
    wayBackIn: (roomId, joinedAs) => wayBackIn(identity, roomId, joinedAs),
  });
  const leave = () => stage.show(null);
  const open = (link: string, title = 'this room') => void opening.open(link, title);

  const createRoom = createRoomFlow({ store, clock, relays, base: linkBase });
  const newRoom = createNewRoomSheet({
    dialog: byId('newRoomDialog') as HTMLDialogElement,
    needsName: () => ownName() === null,
    async start({ roomName, yourName }, signal) {
      call(yourName);
      const { access, link } = await createRoom(roomName, signal);
      void opening.enterNew(link, access, roomTitle({ name: access.name ?? undefined }));
      return null;
    },
  });
  const openLink = createOpenLinkSheet({
    dialog: byId('openLink') as HTMLDialogElement,
    open: (fragment) => open(`${linkBase}#${fragment}`),
  });

  // what is on screen
  const showInvitation = createInviteDialog(byId('inviteDialog') as HTMLDialogElement);
  function invite(): void {
    const access = stage.shown?.access;
    if (access) showInvitation({ link: `${linkBase}#${encodeShareFragment(access)}`, invitation: access.invitation });
  }
  const composer = createComposer(byId('chatForm') as HTMLFormElement);
  const showRoom = createRoomScreen({
    ...{ composer, outbox, store, clock, dialogs, showStatus, invite, leave },
    bar: byId('roomBar'),
    outboxElement: byId('outbox'),
    showLog: createLogScreen({
      ...{ clock, invite },
      viewport: byId('chatViewport'),
      log: byId('chatLog'),
      arrivals: byId('chatArrivals'),
    }),
  });
  const drawDoor = createDoor({
    ...{ element: byId('identity'), clock, signIn, stop: leave, retry: opening.retry },
    confirmInRoom: dialogs.confirmInRoom,
    visitor: (roomId) => {
      const remembered = rememberedAccount(store);
      return {
        signedIn: account.current !== null,
        remembered: remembered !== null,
        hasPass: remembered !== null && roomId !== null && hasPass(store, roomId, remembered.pubkey, clock),
        extension: hasNip07(window),
        name: ownName(),
      };
    },
    async join(room, { name, byNameAlone }) {
      call(name);
      await join(room, { byNameAlone });
    },
  });
  const drawMainPane = connectMainPane({
    ...{ stage, drawDoor },
    shell: byId('shell'),
    start: byId('start'),
    roomArea: byId('roomArea'),
    entered(room) {
      if (!room.joined) return;
      showRoom(room, room.joined);
      showStatus({ kind: 'done', text: '' });
      drawList();
      if (window.matchMedia('(pointer: fine)').matches) composer.focus();
    },
  });

  const drawRows = createRoomList({
    ...{ element: byId('rooms'), clock },
    rooms: () => listRoomRecords(store),
    open: ({ link, title }) => open(link, title),
  });
  function drawList(): void {
    drawRows(stage.shown?.link ?? null);
    drawStart({ words: byId('startWords'), newRoom: byId('newRoom') }, listRoomRecords(store).length > 0);
  }
  function drawPerson(): void {
    const person = account.current ?? rememberedAccount(store);
    const model = { pubkey: person?.pubkey ?? null, connected: account.current !== null, name: ownName() };
    drawAccount(byId('accountHome'), model, { signIn: () => report(signIn()), signOut: () => report(signOut()) });
  }

  window.addEventListener('beforeunload', (event) => {
    if (composer.holdsDrafts) event.preventDefault();
  });
  const address = takePageAddress(window, tab, open);
  stage.onChange(() => {
    showStatus({ kind: 'done', text: '' });
    address.keep(stage.shown?.link ?? null);
    drawList();
  });
  account.onChange(() => {
    drawPerson();
    drawMainPane();
    // somebody else signed in than the one for whom the room is open
    const participant = stage.shown?.joined?.session.participant;
    if (account.current && participant !== undefined && participant !== account.current.pubkey) leave();
  });
  for (const id of ['newRoom', 'newMenuRoom']) byId(id).addEventListener('click', newRoom);
  for (const id of ['homeOpenLink', 'newMenuLink']) byId(id).addEventListener('click', openLink);
  drawPerson();
  drawList();

  // rooms do not wait for the signer
  if (address.link) open(address.link);
  return { newRoom, openLink };
}
