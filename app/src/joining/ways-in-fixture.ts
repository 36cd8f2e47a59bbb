import { streamOf } from '../../../lib/chat/chat-streams.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createSecondHand } from '../../../lib/flow/second-hand.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { ONLY_DESK } from '../../../lib/session/keeper/desk.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createLargeRecordStore } from '../../../lib/storage/large-records.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import type { FakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../../testing/memory-archive.ts';
import type { MemoryRelay } from '../../../testing/memory-relay.ts';
import { createAccountContext } from '../account/account-context.ts';
import type { Person } from '../account/person.ts';
import { createAccountMemory } from '../account/remembered-account.ts';
import { createNodeRooms, type NodeRoomsNeeds } from '../home-node/node-rooms.ts';
import { type OpenRoom, openRoom } from '../open/open-room.ts';
import type { Page } from '../open/page.ts';
import { createRoomStage } from '../open/room-stage.ts';
import type { RoomBlocks } from '../people/blocks.ts';
import { type InRoom, nameInRoom } from '../records/name-in-room.ts';
import { personName, savePersonName } from '../records/person-name.ts';
import { createDeviceStore, createPersonStore, createSharedStore } from '../records/stores.ts';
import { withWindowRecords } from '../records/window-records.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import type { AskToJoin } from './asking/ask-to-join.ts';
import { createAskedRooms } from './asking/asked-rooms.ts';
import { createWaysIn } from './ways-in.ts';

const RELAY = 'wss://memory.example/';
let windows = 0;

const nobodyAnswers: AskToJoin = () => Promise.reject(new Error('Nobody answers.'));

type World = { readonly clock: FakeClock; readonly relay: Pick<MemoryRelay, 'connect'> };
type Options = {
  /** What all windows of the device keep. */
  readonly device?: KeyValueStore;
  /** What this one does. */
  readonly tab?: KeyValueStore;
  /** Whose records these are; without it, those that everybody here shares. */
  readonly persona?: string;
  readonly archive?: ReturnType<typeof createMemoryArchive>;
  readonly askToJoin?: AskToJoin;
  readonly blocked?: RoomBlocks;
  /** Leads to home nodes. */
  readonly node?: Pick<NodeRoomsNeeds, 'load' | 'openSocket'>;
};

export const nobodyBlocked: RoomBlocks = { has: () => false, onChange: () => () => {}, opened: Promise.resolve() };

/** For tests: a window of the program without its screens, in which nobody is signed in. */
export function openWindow({ clock, relay }: World, options: Options = {}) {
  const { device = createMemoryStore(), tab = createMemoryStore(), persona, askToJoin = nobodyAnswers } = options;
  const { archive = createMemoryArchive(), blocked = nobodyBlocked } = options;
  const storage = withWindowRecords(device, tab);
  const settings = createDeviceStore(storage);
  const openSocket = () => {
    throw new Error('This window has no sockets.');
  };
  const relays = new RelayConnections(settings, [RELAY], { clock, openSocket, random: () => 0.5 });
  const connect = () => {
    const transport = relay.connect();
    return Object.assign(transport, { publishGuarded: transport.publish });
  };
  const nodes = createNodeRooms({
    clock,
    random: () => 0.5,
    largeRecords: createLargeRecordStore(`window-${windows++}`),
    openRelays: () => connect() as unknown as PoolView,
    ...(options.node ?? { load: () => Promise.reject(new TypeError('No node is here.')), openSocket }),
  });
  const pool = (scope: string) => nodes.pool(scope.slice('room:'.length)) ?? connect();
  const said: string[] = [];
  const window = Object.assign(new EventTarget(), { document: globalThis.document });
  const stage = createRoomStage();
  const page = {
    window,
    stage,
    clock,
    storage,
    defaultRelays: [RELAY],
    linkBase: 'https://rooms.example/j/',
    relays: Object.assign(relays, { pool }),
    nodes,
    store: settings,
    random: () => 0.5,
    archives: {
      of: () => archive,
      keysInUse: () =>
        new Set([...archive.kept.values()].flatMap(({ event }) => (event.kind === KINDS.CHAT ? streamOf(event) : []))),
      everythingOf: async () => [...archive.kept.values()].flatMap(({ event, quiet }) => (quiet ? [] : event)),
    },
    seconds: createSecondHand(clock),
    destructs: createListeners<[roomId: string, wasOpen: boolean]>(),
    dialogs: { confirmInRoom: async () => true },
    lock: (_name: string, work: () => Promise<unknown>) => work(),
    keeperDesk: () => ONLY_DESK,
    showStatus: ({ text }: { readonly text: string }) => void said.push(text),
  };
  const person = {
    ...createLife(),
    pubkey: persona ?? null,
    account: createAccountContext(createAccountMemory(settings, tab)),
    records: persona === undefined ? createSharedStore(storage) : createPersonStore(storage, persona),
    signerRestored: Promise.resolve(),
    name(room?: InRoom): string | null {
      const account = person.account.remembered?.pubkey ?? null;
      return room ? nameInRoom(person.records, account, room) : personName(person.records, account);
    },
    rename() {},
  };
  if (person.name() === null) savePersonName(person.records, null, 'Ann');
  const life = { person: person as unknown as Person, page: page as unknown as Page };
  const ways = createWaysIn(life.person, life.page, {
    askToJoin,
    asked: createAskedRooms({ records: person.records, clock, life: person }),
    blocked,
    loadParts: async () => {},
  });
  return {
    ...life,
    ways,
    stage,
    said,
    window,
    records: person.records,
    /** The room on screen, with all that its parts get. */
    room(): OpenRoom {
      const { shown } = stage;
      if (!shown?.joined) throw new Error(`Nobody is in a room here: ${JSON.stringify(shown?.phase)}`);
      return openRoom(shown, shown.joined, life.person, life.page);
    },
  };
}
