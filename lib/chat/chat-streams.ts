import { wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../nostr/event.ts';
import type { PastScope, PresentScope } from '../room/epochs/past-epochs.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveChannel, type ScopeKey } from '../room/room-keys.ts';

/** One conversation under one key of its room. `epoch` is the id of that key. */
export type ChatStream = ScopeKey & {
  readonly epoch: string;
  /** Infinity for the room's present key. */
  readonly leftAt: Seconds;
  readonly lost: boolean;
};

/** A conversation as relays know it: one stream for each key that the room had. */
export type ChatStreams = {
  /** The stream in which this device sends. */
  readonly current: ChatStream;
  /** The current stream first, then the one that was left last. */
  readonly list: readonly ChatStream[];
  /** Also those that were left long ago, or many keys ago. Only this device's archive is read for them. */
  readonly kept: readonly ChatStream[];
  /** The stream to which an event belongs. */
  of(event: NostrEvent): ChatStream | null;
  /** The same for an event from this device's archive. */
  ofKept(event: NostrEvent): ChatStream | null;
  /** The filter for all messages of the conversation. */
  all(): Filter;
  /** Called when the room has changed its key. */
  move(epoch: PresentScope, past: readonly PastScope[]): void;
  wipe(): void;
};

const KEPT_SECONDS = 30 * 24 * 60 * 60;
const MOST_PAST = 16;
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

export function createChatStreams(clock: Clock, channel: string | undefined): ChatStreams {
  let streams: readonly ChatStream[] = [];
  let kept: readonly ChatStream[] = [];

  const forget = () => {
    for (const { key } of kept) wipe(key);
  };

  const streamOf = ({ leftAt = Number.POSITIVE_INFINITY, lost, ...keys }: PresentScope): ChatStream => ({
    ...deriveChannel(keys, channel),
    epoch: keys.id,
    leftAt,
    lost: lost === true,
  });

  const find = (all: readonly ChatStream[], event: NostrEvent) =>
    all.find(({ id }) => id === tagValue(event, 'd')?.toLowerCase()) ?? null;

  return {
    get current() {
      return streams[0] as ChatStream;
    },
    get list() {
      return streams;
    },
    get kept() {
      return kept;
    },
    of: (event) => find(streams, event),
    ofKept: (event) => find(kept, event),
    all: () => filterOf(streams),
    move(epoch, past) {
      const known = new Set(streams.map((stream) => stream.epoch));
      forget();
      const since = nowSeconds(clock) - KEPT_SECONDS;
      const left = past.filter(({ id }) => id !== epoch.id).toSorted((a, b) => b.leftAt - a.leftAt);
      const isAsked = ({ id, leftAt, keptOnly }: PastScope) => known.has(id) || (!keptOnly && leftAt >= since);
      const recent = left.filter(isAsked).slice(0, MOST_PAST);
      streams = [epoch, ...recent].map(streamOf);
      kept = [...streams, ...left.filter((each) => !recent.includes(each)).map(streamOf)];
    },
    wipe: forget,
  };
}
