import { isEphemeralKind } from 'nostr-tools/kinds';
import type { Event } from 'nostr-tools/pure';
import { utf8 } from '../lib/crypto/bytes.ts';
import type { ClientMessage } from './relay-messages.ts';

export type RelayLimits = {
  /** The most subscriptions on one line. */
  readonly subscriptions: number;
  /** The most filters in one question. */
  readonly filters: number;
  /** Given for one filter, however many were asked for. */
  readonly eventsAFilter: number;
  /** The most frames of one address. */
  readonly framesAMinute: number;
  readonly ephemeralAgeSeconds: number;
  readonly aheadSeconds: number;
  readonly eventBytes: number;
  readonly tagValueBytes: number;
};

/** What widespread relays allow as they are shipped, and how they say no. */
export const PUBLIC_RELAY: RelayLimits = {
  subscriptions: 10,
  filters: 10,
  eventsAFilter: 500,
  framesAMinute: 240,
  ephemeralAgeSeconds: 60,
  aheadSeconds: 900,
  eventBytes: 65_536,
  tagValueBytes: 1_024,
};

/** The frames of one address. Their number fades, it has no window, and refused ones count as well. Unix seconds. */
export class FrameCount {
  #count: number;
  #countedAt: number;

  constructor(now: number, count = 0) {
    this.#countedAt = now;
    this.#count = count;
  }

  /** Gives the number with this frame. */
  add(now: number): number {
    this.#count = this.#count * 2 ** ((this.#countedAt - now) / 60) + 1;
    this.#countedAt = now;
    return this.#count;
  }
}

/** What the relay says instead of doing as it is told; null when it does. `open`: the line's other subscriptions. */
export function limitAnswer(
  message: ClientMessage,
  limits: RelayLimits,
  { open, now }: { readonly open: number; readonly now: number },
): readonly unknown[] | null {
  if (message[0] === 'EVENT') {
    const problem = eventProblem(message[1], limits, now);
    return problem === null ? null : ['OK', message[1].id, false, `invalid: ${problem}`];
  }
  if (message[0] !== 'REQ') return null;
  const { filters, subscriptions } = limits;
  if (message.length - 2 > filters) {
    return ['NOTICE', `invalid: REQ message must contain at most ${filters + 2} elements`];
  }
  const most = `Number of subscriptions must be less than or equal to ${subscriptions}`;
  return open >= subscriptions ? ['NOTICE', `Subscription rejected: Too many subscriptions: ${most}`] : null;
}

function eventProblem(event: Event, limits: RelayLimits, now: number): string | null {
  const { kind, created_at, tags } = event;
  const isTooLong = ([, value = '']: readonly string[]) => utf8(value).length > limits.tagValueBytes;
  if (isEphemeralKind(kind) && created_at < now - limits.ephemeralAgeSeconds) return 'ephemeral event expired';
  if (created_at > now + limits.aheadSeconds) return 'created_at too late';
  if (utf8(JSON.stringify(event)).length > limits.eventBytes) return 'event too large';
  return tags.some(isTooLong) ? 'tag value too large' : null;
}
