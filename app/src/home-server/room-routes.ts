import type { BrowserLink } from '../../../lib/device-link/device-link.ts';
import type { Box } from '../../../lib/device-link/ports.ts';
import { openRoomScope } from '../../../lib/device-link/room-scope.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { EventSigner, NostrEvent } from '../../../lib/nostr/event.ts';
import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { RecentMap } from '../../../lib/recent-map.ts';
import { guardPool, type PoolView } from '../relays/pool-view.ts';
import type { RouteBarrier } from './barrier.ts';
import type { Consents } from './consents.ts';
import { isStandalone, type OwnRelays } from './own-relays.ts';
import { idsOf, type RoomPermission } from './permission.ts';
import { createPrivatePool } from './private-pool.ts';
import { createRoutedConnection, type Route, type RoutedConnection } from './routed-connection.ts';

/** Decides for each room of this window whether it goes over public relays or over one of the person's own. */
export interface RoomRoutes {
  /** `id`: of the room, or of a search for it. `end` stops all that is on its way over public relays. */
  pool(id: string, open: () => PoolView, end: () => void): PoolView;
  /** The rooms that public relays hear nothing of. */
  permissions(): readonly RoomPermission[];
  /** Why the routes cannot be read, or null. */
  readonly unreadable: string | null;
  selected(room: string): RoomPermission | null;
  /** `everywhere`: resolves only when every window keeps to it. */
  save(permission: RoomPermission, everywhere?: 'everywhere'): Promise<void>;
  /** Connects with the relay as the acting account. */
  openScope(box: Box, scope: string): RelayPool;
  /** Whether the event came or went over a relay of the person's own: no public one gets it from this device. */
  isPrivate(event: Pick<NostrEvent, 'id'>): boolean;
  /** Another account acts here, or none. */
  actAs(signer: EventSigner | null): void;
  readonly signer: EventSigner | null;
  onChange(listener: () => void): () => void;
}

export type RoomRoutesNeeds = {
  readonly barrier: RouteBarrier;
  readonly consents: Pick<Consents, 'put'>;
  readonly relays: OwnRelays;
  readonly link: Pick<BrowserLink, 'resume'>;
  /** Whether a person at this device has the room in their list, and it is not over. */
  isAlive(room: string): boolean;
  readonly clock: Clock;
  readonly random: () => number;
};

const PUBLIC: Route = { permission: null, held: null };
const HELD = {
  conflict: 'Conflicting Yarnel room permissions require recovery.',
  signedOut: 'Sign in as the account that selected this room’s private relay.',
  otherAccount: 'This room’s Yarnel route belongs to another account.',
  changing: 'This room is held while its Yarnel permission change finishes.',
  expired: 'This room’s Yarnel permission has expired.',
  unreachable: 'Open this room or connect its private relay to resume the saved route.',
};

/** The most events that are remembered. An event is in the archive before so many others have come. */
const MOST_REMEMBERED = 10_000;
const RESUME_AGAIN_MS = 60_000;

export function createRoomRoutes(needs: RoomRoutesNeeds): RoomRoutes {
  const { barrier, consents, relays, link, clock, random } = needs;
  const changes = createListeners('room routes');
  const connections = new Set<RoutedConnection>();
  /** The shared connections, by their route. */
  const shared = new Map<string, { readonly pool: PoolView; holders: number }>();
  const passed = new RecentMap<string, true>(MOST_REMEMBERED);
  let signer: EventSigner | null = null;
  let isResuming = false;
  let problem: string | null = null;
  let stopExpiry = () => {};
  let stopResuming = () => {};

  /** A permission whose term is over keeps a room from public relays only as long as there is such a room. */
  const isOpen = ({ phase, expires, room }: RoomPermission) =>
    phase !== 'retired' && (expires > nowSeconds(clock) || needs.isAlive(room));
  const permissions = () => (barrier.lists.at(-1)?.permissions ?? []).filter(isOpen);

  function routeOf(id: string): Route {
    // while the list changes, a room that either of them names is not public
    for (const list of barrier.lists.toReversed()) {
      if (list.problem) return { permission: null, held: list.problem };
      const [permission = null, ...others] = list.permissions.filter(
        (each) => idsOf(each).includes(id) && isOpen(each),
      );
      if (others.length > 0) return { permission, held: HELD.conflict };
      if (permission)
        return { permission, held: list === barrier.lists.at(-1) ? obstacleTo(permission) : HELD.changing };
    }
    return PUBLIC;
  }

  function obstacleTo({ account, phase, expires, box }: RoomPermission): string | null {
    if (!signer) return HELD.signedOut;
    if (signer.pubkey !== account) return HELD.otherAccount;
    if (phase !== 'active') return HELD.changing;
    if (expires <= nowSeconds(clock)) return HELD.expired;
    return isReachable(box) ? null : (problem ?? HELD.unreachable);
  }

  const isReachable = (box: Box) =>
    relays.boxes().some(({ routeId, eventUrl }) => routeId === box.routeId && eventUrl === box.eventUrl);

  function dropClosed(): void {
    for (const connection of connections) if (connection.closed) connections.delete(connection);
  }

  function refresh(): void {
    dropClosed();
    for (const connection of connections) connection.refresh();
    changes.tell();
    awaitExpiry();
    void resumeLink();
  }

  function awaitExpiry(): void {
    const now = nowSeconds(clock);
    const next = Math.min(...permissions().flatMap(({ expires }) => (expires > now ? expires : [])));
    stopExpiry();
    if (next < Number.POSITIVE_INFINITY) stopExpiry = clock.later(refresh, (next - now) * 1000);
  }

  /** A room that goes over a home server needs the link, after each start of the program. */
  async function resumeLink(): Promise<void> {
    const isWanted = ({ account, box, phase }: RoomPermission) =>
      account === signer?.pubkey && phase === 'active' && !isStandalone(box) && !isReachable(box);
    if (!signer || isResuming || !permissions().some(isWanted)) return;
    isResuming = true;
    stopResuming();
    try {
      await link.resume(signer.pubkey);
      problem = null;
    } catch (error) {
      problem = messageOf(error);
    }
    isResuming = false;
    stopResuming = clock.later(() => void resumeLink(), RESUME_AGAIN_MS);
    for (const connection of connections) connection.refresh();
  }

  function openScope(box: Box, scope: string): RelayPool {
    if (!signer) throw new Error(HELD.signedOut);
    return openRoomScope({ url: box.eventUrl, openSocket: relays.openSocket(box), signer, scope, clock, random });
  }

  /** Opens a connection, which the open room and its watch share. */
  function openPrivate(permission: RoomPermission): PoolView {
    const { account, room, box, scopes } = permission;
    const key = JSON.stringify([account, room, box, scopes]);
    const own = shared.get(key) ?? {
      holders: 0,
      pool: createPrivatePool({
        permission,
        clock,
        openScope: (scope) => openScope(box, scope),
        passed: ({ id }) => void passed.set(id, true),
      }),
    };
    shared.set(key, own);
    own.holders += 1;
    return guardPool(own.pool, () => {
      own.holders -= 1;
      if (own.holders > 0) return;
      shared.delete(key);
      own.pool.close();
    });
  }

  barrier.onChange(refresh);
  relays.onChange(refresh);
  awaitExpiry();
  return {
    pool(id, openPublic, endPublic) {
      const connection = createRoutedConnection({ route: () => routeOf(id), openPublic, endPublic, openPrivate });
      dropClosed();
      connections.add(connection);
      return connection;
    },
    permissions,
    get unreadable() {
      return barrier.lists.find(({ problem }) => problem)?.problem ?? null;
    },
    selected: (room) => permissions().find((permission) => permission.room === room) ?? null,
    async save(permission, everywhere) {
      await consents.put(permission);
      await (everywhere ? barrier.settle() : barrier.changed());
    },
    openScope,
    isPrivate: ({ id }) => passed.has(id),
    actAs(next) {
      signer = next;
      problem = null;
      refresh();
    },
    get signer() {
      return signer;
    },
    onChange: changes.add,
  };
}
