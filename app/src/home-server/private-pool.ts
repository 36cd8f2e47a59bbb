import { READ_KINDS, WRITE_KINDS } from '../../../lib/device-link/grant-event.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import { AUTHENTICATION_TIMED_OUT } from '../../../lib/nostr/auth-socket.ts';
import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import type { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { EventRejectedError } from '../../../lib/nostr/relay-publisher.ts';
import type { PoolView } from '../relays/pool-view.ts';
import type { RoomPermission } from './permission.ts';

export type PrivatePoolNeeds = {
  readonly permission: RoomPermission;
  openScope(scope: string): RelayPool;
  readonly clock: Clock;
  /** Told each event that comes or goes this way. */
  passed(event: NostrEvent): void;
};

/** What one scope is asked, and to which of the filters each part belongs. */
type Part = { readonly filters: Filter[]; readonly of: number[] };

const TEXT_ONLY = 'This private relay route supports text and presence only.';
const NOT_GRANTED = 'This channel or epoch is not granted on this private relay. Room traffic stays held.';
const ELSEWHERE = 'Public history is unavailable for this Yarnel room.';

/** Whoever did not answer their signer in time is asked again after so long. */
const ASK_AGAIN_MS = 60_000;

/** A room over the person's own relay: text and presence, each conversation on a connection of its own. */
export function createPrivatePool({ permission, openScope, clock, passed }: PrivatePoolNeeds): PoolView {
  const { scopes, room, box } = permission;
  const pools: ReadonlyMap<string, RelayPool> = new Map(scopes.map((scope) => [scope, openScope(scope)]));
  const all = [...pools.values()];
  /** All lead to the same relay, and everybody in the room reads this one. */
  const main = pools.get(room) as RelayPool;
  const stopAsking = every(clock, ASK_AGAIN_MS, () => {
    for (const pool of all) {
      if (pool.health().some(({ lastError }) => lastError === AUTHENTICATION_TIMED_OUT)) pool.reconnect();
    }
  });

  function poolFor(event: NostrEvent): RelayPool {
    const [tag, ...others] = event.tags.filter(([name]) => name === 'd');
    if (tag?.length !== 2 || others.length > 0 || !WRITE_KINDS.includes(event.kind)) {
      throw new EventRejectedError(TEXT_ONLY);
    }
    const pool = pools.get(tag[1] ?? '');
    if (!pool) throw new EventRejectedError(NOT_GRANTED);
    passed(event);
    return pool;
  }

  /** `isWhole`: nothing was asked for that the relay does not give. */
  function divide(filters: readonly Filter[]): {
    readonly parts: ReadonlyMap<string, Part>;
    readonly isWhole: boolean;
  } {
    const parts = new Map<string, Part>();
    let isWhole = true;
    for (const [at, filter] of filters.entries()) {
      const { kinds = READ_KINDS, '#d': wanted = scopes } = filter;
      const readable = kinds.filter((kind) => READ_KINDS.includes(kind));
      const granted = wanted.filter((scope) => pools.has(scope));
      if (readable.length < kinds.length || granted.length < wanted.length) isWhole = false;
      for (const scope of readable.length > 0 ? granted : []) {
        const part = parts.get(scope) ?? { filters: [], of: [] };
        parts.set(scope, part);
        part.filters.push({ ...filter, kinds: readable, '#d': [scope] });
        part.of.push(at);
      }
    }
    return { parts, isWhole };
  }

  return {
    ownRelay: box.eventUrl,
    get closed() {
      return main.closed;
    },
    get connected() {
      return main.connected;
    },
    get publishing() {
      return all.some(({ publishing }) => publishing);
    },
    onConnection: (listener) => main.onConnection(listener),
    onWritable: (listener) => main.onWritable(listener),
    describe: () => main.describe(),
    health: () => main.health(),

    subscribe(filters, onEvent, onStoredEnd, terms) {
      const { parts, isWhole } = divide(filters);
      /** For each filter and scope, since when nothing is missing. */
      const since = new Map<string, readonly number[] | undefined>();
      const ended = (scope: string, wholeSince?: readonly number[]) => {
        since.set(scope, wholeSince);
        if (isWhole && since.size === parts.size) onStoredEnd?.(wholeOf(filters.length, parts, since));
      };
      const ends = Array.from(parts, ([scope, part]) =>
        (pools.get(scope) as RelayPool).subscribe(
          part.filters,
          (event, source, isStored) => {
            passed(event);
            onEvent(event, source, isStored);
          },
          (wholeSince) => ended(scope, wholeSince),
          { urgency: terms?.urgency },
        ),
      );
      return () => {
        for (const end of ends) end();
      };
    },

    async query(url, filters, timeoutMs, mostEvents) {
      if (url !== box.eventUrl) throw new Error(ELSEWHERE);
      const { parts, isWhole } = divide(filters);
      const answers = await Promise.all(
        Array.from(parts, ([scope, part]) =>
          (pools.get(scope) as RelayPool).query(url, part.filters, timeoutMs, mostEvents),
        ),
      );
      const events = new Map(answers.flatMap((answer) => answer.events.map((event) => [event.id, event] as const)));
      for (const event of events.values()) passed(event);
      return {
        events: [...events.values()].slice(0, mostEvents),
        complete: isWhole && answers.every(({ complete }) => complete),
      };
    },

    publish: async (event) => poolFor(event).publish(event),
    async publishQuietly(url, event) {
      if (url !== box.eventUrl) throw new Error('Public publication is unavailable for this Yarnel room.');
      return poolFor(event).publishQuietly(url, event);
    },
    publishGuarded: async (event, ...terms) => poolFor(event).publishGuarded(event, ...terms),
    publishEvidence: (id) => all.map((pool) => pool.publishEvidence(id)).find((evidence) => evidence) ?? null,
    askBack(id) {
      for (const pool of all) pool.askBack(id);
    },
    async settled(timeoutMs) {
      await Promise.all(all.map((pool) => pool.settled(timeoutMs)));
    },
    close() {
      stopAsking();
      for (const pool of all) pool.close();
    },
  };
}

/** Undefined while nobody can tell. */
function wholeOf(
  count: number,
  parts: ReadonlyMap<string, Part>,
  since: ReadonlyMap<string, readonly number[] | undefined>,
): readonly number[] | undefined {
  if ([...since.values()].includes(undefined)) return undefined;
  const whole = new Array<number>(count).fill(0);
  for (const [scope, { of }] of parts) {
    for (const [part, at] of of.entries()) whole[at] = Math.max(whole[at] ?? 0, since.get(scope)?.[part] ?? 0);
  }
  return whole;
}
