import { wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../nostr/event.ts';
import { ASKED_BACK_SECONDS, type PastScope, type PresentScope } from '../room/epochs/past-epochs.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveChannel, type ScopeKey } from '../room/room-keys.ts';

/** One conversation under one key of its room. `epoch` is the id of that key. */
export type ChatStream = ScopeKey & {
  readonly epoch: string;
  /** Infinity for the room's present key. */
  readonly leftAt: Seconds;
  readonly lost: boolean;
  /** The room had left the key before this device was there. What removed members have said under it is read as well. */
  readonly isCatchingUp?: true;
};

/** A conversation as relays know it: one stream for each key that the room had. */
export type ChatStreams = {
  /** The stream in which this device sends. */
  readonly current: ChatStream;
  /** The current stream first, then the one that was left last. */
  readonly list: readonly ChatStream[];
  /** Those that were left long ago, or many keys ago, the last one first. Only this device's archive is read for them. */
  readonly older: readonly ChatStream[];
  /** Moves these older streams to the list, because the person looks back to a time in which this device was not in the room. */
  askAgain(lacking: readonly ChatStream[]): void;
  /** When the oldest key of the list came into use, as far as this device can tell. What was said earlier lies in older ones. */
  readonly askedSince: Seconds;
  /** The stream of the list to which an event belongs. */
  of(event: NostrEvent): ChatStream | null;
  /** The stream of that id, also an older one. */
  find(id: string): ChatStream | null;
  /** The filter for all messages of the conversation. */
  all(): Filter;
  /** Called when the room has changed its key. */
  move(epoch: PresentScope, past: readonly PastScope[]): void;
  wipe(): void;
};

export const MOST_PAST = 16;
/** Each of these latest streams gets a full page of its own. */
const MOST_ASKED_APART = 4;

/** The filter for the events of these streams. */
export const filterOf = (streams: readonly ChatStream[]): Filter => ({
  kinds: [KINDS.CHAT],
  '#d': streams.map(({ id }) => id),
});

/** Divides the streams into separate requests. */
export function inShares(streams: readonly ChatStream[]): readonly (readonly ChatStream[])[] {
  const apart = streams.slice(0, 1 + MOST_ASKED_APART).map((stream) => [stream]);
  const together = streams.slice(apart.length);
  return together.length > 0 ? [...apart, together] : apart;
}

/** The id of the stream in which an event lies. */
export const streamOf = (event: NostrEvent): string => tagValue(event, 'd')?.toLowerCase() ?? '';

export function createChatStreams(clock: Clock, channel: string | undefined): ChatStreams {
  let streams: readonly ChatStream[] = [];
  let older: readonly ChatStream[] = [];
  /** By the ids of the room's keys. */
  const keys = new Map<string, ChannelKeys>();

  function open({ id, key, leftAt = Number.POSITIVE_INFINITY, lost }: PresentScope): ChatStream {
    const own = keys.get(id) ?? createChannelKeys({ id, key }, channel);
    keys.set(id, own);
    return {
      epoch: id,
      leftAt,
      lost: lost === true,
      get id() {
        return own.derived.id;
      },
      get key() {
        return own.derived.key;
      },
    };
  }

  const findIn = (some: readonly ChatStream[], wanted: string) => some.find(({ id }) => id === wanted) ?? null;

  return {
    get current() {
      return streams[0] as ChatStream;
    },
    get list() {
      return streams;
    },
    get older() {
      return older;
    },
    get askedSince() {
      // a date ahead comes from a clock that was wrong
      const before = Math.min(nowSeconds(clock), ...streams.map(({ leftAt }) => leftAt));
      return Math.max(0, ...older.flatMap(({ lost, leftAt }) => (lost || leftAt >= before ? [] : leftAt)));
    },
    askAgain(lacking) {
      streams = [...streams, ...lacking.map((stream) => ({ ...stream, isCatchingUp: true as const }))];
      older = older.filter((stream) => !lacking.includes(stream));
    },
    of: (event) => findIn(streams, streamOf(event)),
    find: (id) => findIn(streams, id) ?? findIn(older, id),
    all: () => filterOf(streams),
    move(epoch, past) {
      const known = new Set(streams.map((stream) => stream.epoch));
      const lastLeftAt = past.find(({ id }) => id === streams[0]?.epoch)?.leftAt ?? Number.POSITIVE_INFINITY;
      const since = Math.min(nowSeconds(clock) - ASKED_BACK_SECONDS, lastLeftAt);
      const left = past.filter(({ id }) => id !== epoch.id).toSorted((a, b) => b.leftAt - a.leftAt);
      // a member who was away for longer has not read all under the key that they had, and nothing under those after it
      const isAsked = ({ id, leftAt, keptOnly }: PastScope) => known.has(id) || (!keptOnly && leftAt >= since);
      const asked = new Set(left.filter(isAsked).slice(0, MOST_PAST));
      streams = [epoch, ...asked].map(open);
      older = left.filter((scope) => !asked.has(scope)).map(open);
    },
    wipe() {
      for (const each of keys.values()) each.wipe();
    },
  };
}

type ChannelKeys = { readonly derived: ScopeKey; wipe(): void };

/** They are worked out when they are first needed: a room may have left hundreds of keys, and most are never read. */
function createChannelKeys({ id, key: given }: ScopeKey, channel: string | undefined): ChannelKeys {
  const key = given.slice();
  let derived: ScopeKey | null = null;
  return {
    get derived() {
      derived ??= deriveChannel({ id, key }, channel);
      return derived;
    },
    wipe() {
      wipe(key);
      wipe(derived?.key);
    },
  };
}
