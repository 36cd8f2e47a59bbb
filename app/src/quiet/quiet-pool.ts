/*
 * Puts a pool of the same interface in front of a relay pool, for one quiet room. Chat events and
 * subscriptions go through the quiet transport, which itself runs over that pool; events of other
 * kinds and the pool's state pass straight through. Ways of sending or asking that would show chat
 * to a relay are refused or answered with nothing.
 */
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import { reservedCadenceCounters } from '../../../lib/quiet/cadence-leases.ts';
import { openQuietRoomTransport, type QuietRoomNeeds } from '../../../lib/quiet/quiet-transport.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import type { PersonStore } from '../records/stores.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { keepPosting, keptPosting } from './kept-posting.ts';

const NOT_OPENLY = 'What is said in a quiet room travels in its wraps alone.';

export type QuietPoolNeeds = Pick<QuietRoomNeeds, 'policy' | 'participant' | 'isPaired' | 'clock' | 'isOwnDevice'> & {
  readonly store: PersonStore;
  readonly roomId: string;
  /** This one's public key. */
  readonly device: string;
};

/** The relays of a quiet room. None of them is told what was said there, nor asked for it. */
export function openQuietPool(pool: PoolView, { store, roomId, device, ...room }: QuietPoolNeeds): PoolView {
  const quiet = openQuietRoomTransport(pool, {
    policy: room.policy,
    participant: room.participant,
    isPaired: room.isPaired,
    clock: room.clock,
    random: Math.random,
    kept: keptPosting(store, roomId),
    keep: (posting) => keepPosting(store, roomId, posting),
    reserved: (hour) => reservedCadenceCounters(store, roomId, device, hour),
    isOwnDevice: room.isOwnDevice,
  });

  // Guards the two ways of publishing that go around the quiet transport. Both are async, so their
  // callers see the throw as a rejected promise.
  function mustBeOpen({ kind }: Pick<NostrEvent, 'kind'>): void {
    if (kind === KINDS.CHAT) throw new Error(NOT_OPENLY);
  }

  return {
    // Getters, because a plain property would copy the pool's value once, when the room is opened,
    // and then go stale.
    get closed() {
      return pool.closed;
    },
    get connected() {
      return pool.connected;
    },
    get ownRelay() {
      return pool.ownRelay ?? null;
    },
    get publishing() {
      return pool.publishing;
    },
    onConnection: pool.onConnection,
    onWritable: pool.onWritable,
    describe: pool.describe,
    health: pool.health,
    settled: pool.settled,
    // of a message they know nothing: relays have had only its wrap
    publishEvidence: pool.publishEvidence,
    askBack: pool.askBack,
    rekey: quiet.rekey,
    hold: quiet.hold,
    checkSize: quiet.checkSize,
    secondsUntil: quiet.secondsUntil,
    subscribe: (filters, onEvent, ...more) =>
      quiet.subscribe(filters, (event, source = '', isStored = false) => onEvent(event, source, isStored), ...more),
    async query(url, filters, ...patience) {
      // One filter that may match chat holds back the whole query. A filter without kinds counts
      // as such: `{ ids: [id] }` gets the empty answer, and `complete: false` says that this
      // doesn't prove there is nothing.
      return filters.every(isOpen) ? pool.query(url, filters, ...patience) : { events: [], complete: false };
    },
    async publish(event) {
      if (event.kind !== KINDS.CHAT) return pool.publish(event);
      await quiet.publish(event);
      return { held: false };
    },
    async publishQuietly(url, event) {
      mustBeOpen(event);
      return pool.publishQuietly(url, event);
    },
    async publishGuarded(event, ...guard) {
      mustBeOpen(event);
      return pool.publishGuarded(event, ...guard);
    },
    close: quiet.close,
  };
}

/** By its id, too, a relay would learn of a message. */
const isOpen = ({ kinds }: Filter): boolean => kinds !== undefined && !kinds.includes(KINDS.CHAT);
