import { type Composer, createComposer } from '../conversation/composer/composer.ts';
import { createDeliveryChecks } from '../conversation/delivery/delivery-checks.ts';
import { createLogScreen } from '../conversation/log/show-log.ts';
import { createPendingMessageStore } from '../conversation/outbox/pending-message-store.ts';
import { createSearchDialog } from '../conversation/search/conversation-search-dialog.tsx';
import { createPageFiles } from '../files/page-files.ts';
import type { JoinedRoom, RoomContext } from '../open/room-context.ts';
import { createRoomDetails } from '../room/details/show-details.tsx';
import { createRoomScreen } from '../room/room-screen.ts';
import type { ConnectedPerson } from './connect-person.ts';
import type { ConnectedWaysIn } from './connect-ways-in.ts';
import { byId } from './page-elements.ts';
import type { PageWorld } from './page-world.ts';

export type ConnectedRoom = {
  show(room: RoomContext, joined: JoinedRoom): void;
  readonly composer: Composer;
  /** Opens its dialog. */
  search(): void;
};

const STORAGE_HOLD =
  'Your message is held because this browser could not save its state. Check local storage, then retry.';

/** What is written, read and sent in the room on screen. */
export function connectRoom(world: PageWorld, { person }: ConnectedPerson, waysIn: ConnectedWaysIn): ConnectedRoom {
  const { store, clock, lock, window, stage, dialogs, linkBase, fileServers, leave, showStatus } = world;
  const { records } = person;
  const { invite } = waysIn;
  const joined = () => stage.shown?.joined ?? null;

  const checks = createDeliveryChecks({
    clock,
    relays: () => joined()?.transport ?? null,
    publish: async (event) => joined()?.session.publish(event),
  });
  const outbox = createPendingMessageStore({
    store: records,
    lock,
    clock,
    connected: () => joined()?.transport.connected ?? false,
    activeRoom: () => joined()?.session.roomId ?? null,
    onChange: () => stage.shown?.announce('unsent'),
    onAcknowledged: ({ id, event }) => checks.note(id, event),
    onStorageHold: () => showStatus({ kind: 'problem', text: STORAGE_HOLD }),
  });
  const search = createSearchDialog(window.document, clock);
  const composer = createComposer(byId('chatForm'));
  const showLog = createLogScreen({
    viewport: byId('chatViewport'),
    log: byId('chatLog'),
    arrivals: byId('chatArrivals'),
    clock,
    invite,
  });
  const showDetails = createRoomDetails({
    document: window.document,
    person,
    clock,
    linkBase,
    confirmInRoom: dialogs.confirmInRoom,
    invite,
    showStatus,
    replaceKey: (room) => waysIn.rooms().replaceKey(room),
  });
  const files = createPageFiles({ store, clock, window, fileServers, records, account: person.account });
  const show = createRoomScreen({
    ...files,
    bar: byId('roomBar'),
    outboxElement: byId('outbox'),
    showLog,
    composer,
    outbox,
    checks,
    search,
    store,
    records,
    clock,
    dialogs,
    showStatus,
    leave,
    invite,
    showDetails,
  });

  window.addEventListener('online', () => outbox.wake());
  window.addEventListener('pagehide', () => outbox.close());
  window.addEventListener('beforeunload', (event) => {
    if (composer.mayLoseDrafts) event.preventDefault();
  });
  return { show, composer, search: search.open };
}
