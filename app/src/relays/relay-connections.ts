import { isRecord } from '../../../lib/check.ts';
import { isHexKey } from '../../../lib/nostr/event.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { checkRelayList, cleanRelayUrls, MAX_POOL_RELAYS } from '../../../lib/nostr/relay-url.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';
import { isRoomRelayList } from '../../../lib/room/invitations/relay-and-storage-lists.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { KeptEntries } from './kept-entries.ts';
import { guardPool, type PoolView } from './pool-view.ts';

/**
 * Whom relays are chosen for: `default` (the person's own), `room:<id>`, `lookup:<invitation id>` or another purpose.
 * `inherited:<room id>` keeps the defaults of the moment in which a room was made here; no pool is asked for under it.
 */
export type RelayScope = string;

/** The relays on which everybody in a room meets. */
export type RoomRelays = { readonly c: readonly string[]; readonly signed: boolean };

type SharedPool = {
  readonly pool: RelayPool;
  readonly scope: RelayScope;
  readonly hints: readonly string[];
  holders: number;
};

const MOST_SAVED = 8;
const SAVED_SCOPE = /^(default|(room|inherited):[0-9a-f]{64})$/;

/** Knows which relays are for what, and hands out connections to them. There is one for the page. */
export class RelayConnections {
  readonly #needs: RelayNeeds;
  readonly #builtIn: readonly string[];
  readonly #chosen: KeptEntries<readonly RelayDescription[]>;
  readonly #fixed: KeptEntries<RoomRelays>;
  readonly #pools = new Map<string, SharedPool>();

  constructor(store: KeyValueStore, builtIn: readonly string[], needs: RelayNeeds) {
    this.#needs = needs;
    this.#builtIn = builtIn;
    this.#chosen = new KeptEntries(store, 'quendle.relays.v1', readRelayList);
    this.#fixed = new KeptEntries(store, 'quendle.room-relays-fixed.v1', readRoomRelays);
  }

  /** The relays that a pool of this scope uses. Hints are addresses that a link or an invitation names. */
  configuration(scope: RelayScope, hints: readonly string[] = []): readonly RelayDescription[] {
    const own = this.#ownList(scope, hints);
    const shared = this.roomRelays(roomOf(scope))?.c ?? [];
    const others = own.filter(({ url }) => !shared.includes(url));
    return [...shared.map((url) => ({ url, read: true, write: true })), ...others].slice(0, MAX_POOL_RELAYS);
  }

  roomRelays(roomId: string): RoomRelays | null {
    return isHexKey(roomId) ? this.#fixed.get(roomId) : null;
  }

  /**
   * Fixes the relays of a room. A list that the room's owner signed replaces any other; one that only a link named never
   * replaces anything. True when the room's relays are others now.
   */
  setRoomRelays(roomId: string, { fixed, signed = false }: { fixed: readonly string[]; signed?: boolean }): boolean {
    if (!isHexKey(roomId) || !isRoomRelayList(fixed)) return false;
    const known = this.roomRelays(roomId);
    if (known && (!signed || (known.signed && known.c.join() === fixed.join()))) return false;
    const relays = { c: [...fixed], signed };
    try {
      this.#fixed.set(roomId, relays);
    } catch (error) {
      console.warn('The relays of a room could not be kept and hold until this window closes:', error);
      this.#fixed.hold(roomId, relays);
    }
    this.#applyChanges();
    return true;
  }

  /** For a room that is made here: it stays on the defaults of this moment when they change later. */
  inheritDefaults(scope: RelayScope): void {
    const roomId = roomOf(scope);
    if (!isHexKey(roomId)) throw new Error('No room is selected');
    this.save(`inherited:${roomId}`, this.configuration('default').slice(0, MOST_SAVED));
  }

  /** Keeps the person's choice and moves open connections to it. Throws the sentence that is shown. */
  save(scope: RelayScope, entries: readonly unknown[]): void {
    if (!SAVED_SCOPE.test(scope)) throw new Error('No room is selected');
    const relays = checkRelayList(entries);
    if (relays.length > MOST_SAVED) throw new Error(`use at most ${MOST_SAVED} relays`);
    if (!relays.some(({ read }) => read) || !relays.some(({ write }) => write)) {
      throw new Error(
        'Keep at least one readable relay and one writable relay so the room can receive and send messages.',
      );
    }
    this.#chosen.set(scope, relays);
    this.#applyChanges();
  }

  /** Callers with the same scope and hints share one pool. Whoever asks closes the view again. */
  pool(scope: RelayScope, hints: readonly string[] = []): PoolView {
    const relays = this.configuration(scope, hints);
    const key = JSON.stringify([scope, cleanRelayUrls(hints)]);
    const shared = this.#pools.get(key) ?? { pool: new RelayPool(relays, this.#needs), scope, hints, holders: 0 };
    this.#pools.set(key, shared);
    shared.holders += 1;
    return guardPool(shared.pool, () => {
      shared.holders -= 1;
      void this.#closeUnused(key, shared);
    });
  }

  /** For a network that changed under the sockets, as when the browser comes back online. */
  reconnect(): void {
    for (const { pool } of this.#pools.values()) pool.reconnect();
  }

  /** What was published through a closed view still goes out to the slower relays. */
  async #closeUnused(key: string, shared: SharedPool): Promise<void> {
    await shared.pool.settled();
    if (shared.holders > 0 || shared.pool.closed) return;
    this.#pools.delete(key);
    shared.pool.close();
  }

  #ownList(scope: RelayScope, hints: readonly string[]): readonly RelayDescription[] {
    const chosen = this.#chosen.get(scope);
    if (chosen) return chosen;
    const inherited = this.#chosen.get(`inherited:${roomOf(scope)}`);
    if (hints.length === 0) return inherited ?? this.#chosen.get('default') ?? checkRelayList(this.#builtIn);
    const named = checkRelayList(hints.slice(0, MAX_POOL_RELAYS));
    return named.map((relay) => inherited?.find(({ url }) => url === relay.url) ?? relay);
  }

  /** A pool whose relays stay the same keeps its connections. */
  #applyChanges(): void {
    for (const { pool, scope, hints } of this.#pools.values()) {
      const relays = this.configuration(scope, hints);
      if (JSON.stringify(relays) !== JSON.stringify(pool.describe())) pool.setRelays(relays);
    }
  }
}

/** The room's id in `room:<id>`, else an empty text. */
const roomOf = (scope: RelayScope): string => (scope.startsWith('room:') ? scope.slice('room:'.length) : '');

function readRelayList(value: unknown): readonly RelayDescription[] | null {
  if (!Array.isArray(value)) return null;
  try {
    return checkRelayList(value);
  } catch {
    return null;
  }
}

function readRoomRelays(value: unknown): RoomRelays | null {
  return isRecord(value) && isRoomRelayList(value.c) ? { c: value.c, signed: value.signed === true } : null;
}
