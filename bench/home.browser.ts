import { transferNodeHistory } from '../app/src/home-node/move/history.ts';
import { openRouteBarrier, ROUTE_CHANNEL } from '../app/src/home-server/barrier.ts';
import { createOwnRelays } from '../app/src/home-server/own-relays.ts';
import { createRoomRoutes } from '../app/src/home-server/room-routes.ts';
import { NO_ROUTES } from '../app/src/home-server/saved-routes.ts';
import { createDeviceStore } from '../app/src/records/stores.ts';
import { RelayConnections, type RelayConnectionsNeeds } from '../app/src/relays/relay-connections.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { systemClock as clock, nowSeconds } from '../lib/flow/clock.ts';
import { createLife } from '../lib/flow/life.ts';
import { type NostrEvent, signEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { openQuietRoomTransport } from '../lib/quiet/quiet-transport.ts';
import { KINDS } from '../lib/room/kinds.ts';
import { createMemoryStore } from '../lib/storage/memory-store.ts';
import { type Reading, timeReading } from './timed-reading.ts';

const openSocket = (url: string) => new WebSocket(url);
const world = { clock, random: Math.random, openSocket };

async function timed(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

/** Until the relay has them all. */
function publishBare(socket: WebSocket, events: readonly NostrEvent[]): Promise<void> {
  let taken = 0;
  return new Promise((resolve) => {
    socket.onmessage = ({ data }) => {
      if (String(data).startsWith('["OK"') && ++taken === events.length) resolve();
    };
    for (const event of events) socket.send(JSON.stringify(['EVENT', event]));
  });
}

/** Brings the history of a room to its node, from a first device and from a second one, and the same number of events bare. */
async function moveHistory(node: string, relay: string, count: number) {
  const key = newSecretKey();
  const talk = () =>
    Array.from({ length: count }, (_, index) => {
      const event = { kind: KINDS.CHAT, tags: [['d', toHex(randomBytes(32))]], content: `Line ${index} `.repeat(30) };
      return signEvent({ ...event, created_at: nowSeconds(clock) }, key);
    });
  const [events, others] = [talk(), talk()];
  const socket = openSocket(relay);
  await new Promise((resolve) => socket.addEventListener('open', resolve));
  const bare = await timed(() => publishBare(socket, others));
  socket.close();
  const { signal } = createLife();
  const bring = async () => {
    const target = new RelayPool([node], world);
    await transferNodeHistory({ events, target, clock, signal });
    target.close();
  };
  return { first: await timed(bring), second: await timed(bring), bare };
}

/** Asks a relay for the newest word of so many rooms, of which any might go over a relay of the person's own. */
async function connectRooms(url: string, count: number, isRouted: boolean): Promise<number> {
  const store = createDeviceStore(createMemoryStore());
  const link = {
    boxes: () => [],
    openSocket: () => Promise.reject(),
    onChange: () => () => {},
    resume: async () => [],
  };
  const barrier = await openRouteBarrier({
    locks: navigator.locks,
    channel: new BroadcastChannel(ROUTE_CHANNEL),
    clock,
    read: async () => NO_ROUTES,
    areWindowsReady: async () => true,
  });
  const relays = createOwnRelays(link, store, openSocket);
  const routes = createRoomRoutes({
    ...world,
    barrier,
    relays,
    link,
    consents: { put: async () => {} },
    isAlive: () => true,
  });
  const needs: RelayConnectionsNeeds = isRouted ? { ...world, routeRoom: routes.pool } : world;
  const connections = new RelayConnections(store, [url], needs);
  const pools = Array.from({ length: count }, () => {
    const id = toHex(randomBytes(32));
    return { id, open: () => connections.pool(`room:${id}`) };
  });
  const opened: { close(): void }[] = [];
  const time = await timed(() =>
    Promise.all(
      pools.map(({ id, open }) => {
        const pool = open();
        opened.push(pool);
        const question = { kinds: [KINDS.CHAT], '#d': [id], limit: 1 };
        return new Promise<void>((resolve) =>
          pool.subscribe(
            [question],
            () => {},
            () => resolve(),
          ),
        );
      }),
    ),
  );
  for (const pool of opened) pool.close();
  return time;
}

/** Opens a quiet room of so many people, until what was said there is read. */
async function openQuietRoom(url: string, people: number): Promise<Reading> {
  const members = Array.from({ length: people }, () => publicKeyOf(newSecretKey()));
  const quiet = openQuietRoomTransport(new RelayPool([url], world), {
    ...world,
    policy: { tier: 'open', members, quiet: true },
    participant: members[0] ?? '',
    isPaired: false,
    kept: null,
    keep() {},
    reserved: () => [],
    isOwnDevice: () => false,
  });
  const reading = await timeReading(() => {
    quiet.rekey(randomBytes(32), []);
    return new Promise<void>((resolve) =>
      quiet.subscribe(
        [{ kinds: [KINDS.CHAT] }],
        () => {},
        () => resolve(),
      ),
    );
  });
  quiet.close();
  return reading;
}

Object.assign(globalThis, { moveHistory, connectRooms, openQuietRoom });
