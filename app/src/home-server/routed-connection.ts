import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { NoRelayReachedError } from '../../../lib/nostr/relay-publisher.ts';
import type { PoolView } from '../relays/pool-view.ts';
import type { RoomPermission } from './permission.ts';

/** How a room goes now. */
export type Route = {
  /** Null over public relays. */
  readonly permission: RoomPermission | null;
  /** Why nothing goes at all, or null. */
  readonly held: string | null;
};

export type RoutedNeeds = {
  route(): Route;
  openPublic(): PoolView;
  /** Nothing more of the room leaves over public relays, not even what is on its way. */
  endPublic(): void;
  openPrivate(permission: RoomPermission): PoolView;
};

export type RoutedConnection = PoolView & {
  /** The route may be another one. What must not be said any more does not leave after this returns. */
  refresh(): void;
};

type Subscription = { readonly wanted: Parameters<PoolView['subscribe']>; end(): void };

/** One caller's way to a room. It stays the same object while the room's route changes, and subscriptions go along. */
export function createRoutedConnection(needs: RoutedNeeds): RoutedConnection {
  const connection = createListeners('room route');
  const writable = createListeners('room route');
  const subscriptions = new Set<Subscription>();
  let isClosed = false;
  let route = needs.route();
  let view = open();
  let unlisten = listen();

  /** Null while the room is held. */
  function open(): PoolView | null {
    if (route.held !== null) return null;
    return route.permission ? needs.openPrivate(route.permission) : needs.openPublic();
  }

  function listen(): () => void {
    const ends = view ? [view.onConnection(connection.tell), view.onWritable(writable.tell)] : [];
    return () => {
      for (const end of ends) end();
    };
  }

  function hangUp(): void {
    unlisten();
    for (const subscription of subscriptions) subscription.end();
    view?.close();
    if (!route.permission) needs.endPublic();
  }

  function subscribe(subscription: Subscription): void {
    subscription.end = view?.subscribe(...subscription.wanted) ?? (() => {});
  }

  function mustGo(): PoolView {
    if (isClosed) throw new Error('pool is closed');
    // it was not sent, and may go later
    if (!view) throw new NoRelayReachedError(route.held ?? '', true);
    return view;
  }

  return {
    refresh() {
      const next = needs.route();
      if (isClosed || view?.closed || isSame(next, route)) return;
      hangUp();
      route = next;
      try {
        view = open();
      } catch (error) {
        // public relays may be forbidden by now
        view = null;
        route = { ...route, held: messageOf(error) };
      }
      unlisten = listen();
      for (const subscription of subscriptions) subscribe(subscription);
      connection.tell();
    },
    get ownRelay() {
      return route.permission?.box.eventUrl ?? null;
    },
    get closed() {
      return isClosed || view?.closed === true;
    },
    get connected() {
      return !isClosed && view?.connected === true;
    },
    get publishing() {
      return view?.publishing === true;
    },
    onConnection: connection.add,
    onWritable: writable.add,
    describe: () => view?.describe() ?? heldRelay(route),
    health: () =>
      view?.health() ??
      heldRelay(route).map((relay) => ({ ...relay, state: 'disconnected', lastError: route.held ?? '' })),
    subscribe(...wanted) {
      if (isClosed) throw new Error('pool is closed');
      const subscription = { wanted, end() {} };
      subscriptions.add(subscription);
      subscribe(subscription);
      return () => {
        if (subscriptions.delete(subscription)) subscription.end();
      };
    },
    query: async (...question) => mustGo().query(...question),
    publish: async (event) => mustGo().publish(event),
    publishQuietly: async (url, event) => mustGo().publishQuietly(url, event),
    publishGuarded: async (...order) => mustGo().publishGuarded(...order),
    publishEvidence: (id) => view?.publishEvidence(id) ?? null,
    askBack: (id) => view?.askBack(id),
    async settled(timeoutMs) {
      await view?.settled(timeoutMs);
    },
    close() {
      if (isClosed) return;
      isClosed = true;
      unlisten();
      subscriptions.clear();
      connection.clear();
      writable.clear();
      view?.close();
    },
  };
}

const heldRelay = ({ permission }: Route) =>
  permission ? [{ url: permission.box.eventUrl, read: true, write: true, circle: true as const }] : [];

const isSame = (a: Route, b: Route): boolean => a.held === b.held && wayOf(a) === wayOf(b);

/** What the connection depends on: grants may be renewed under it. */
const wayOf = ({ permission }: Route) =>
  permission && JSON.stringify([permission.account, permission.box, permission.scopes]);
