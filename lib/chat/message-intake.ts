import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { HeldMessages } from './held-messages.ts';
import type { LateWords } from './late-words.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';

/**
 * `live`: a relay passes the event on as soon as it is published. `new`: a relay returns it, and this device had everything
 * else. `relay`: a relay returns it for any other request. `own`: this device has just sent it, and no relay has returned it
 * yet.
 */
export type EventSource = 'live' | 'new' | 'relay' | 'archive' | 'own';

/** Takes events into a log. */
export type MessageIntake = {
  /** Returns true when the log changed. */
  take(event: NostrEvent, source: EventSource): boolean;
  hasSeen(event: NostrEvent): boolean;
  /** Admits messages from before the time at which the log began. */
  reachBack(sentAt: Seconds): void;
  /** The room's keys have changed: messages in the log may now be invalid, and refused ones may be valid when they come again. */
  judgeAnew(counts: (message: ChatMessage) => boolean): void;
};

export type MessageIntakeNeeds = {
  readonly held: HeldMessages;
  /** The time at which the log begins. */
  readonly since: Seconds;
  /** The message. Null when it is refused, undefined when the event has to come again later. */
  open(event: NostrEvent, source: EventSource): ChatMessage | null | undefined;
  /** Called with the message when the log accepted it. */
  keep(event: NostrEvent, source: EventSource, message?: ChatMessage): void;
  readonly isLate: LateWords['isLate'];
  /** How publicly messages travel that relays deliver now. */
  lane(): NonNullable<ChatMessage['lane']>;
};

/** In addition to the events of held messages. */
const MOST_SEEN = 2000;

export function createMessageIntake({ held, open, keep, isLate, ...needs }: MessageIntakeNeeds): MessageIntake {
  let { since } = needs;
  /** Relays send every event more than once. The value is the key of its message, or null when that was refused. */
  const seen = new Map<string, string | null>();

  /** The held message of an event, or null for a refused one. A message that was dropped may come again. */
  function recall({ id }: NostrEvent): ChatMessage | null | undefined {
    const key = seen.get(id);
    return key ? held.get(key) : key === null ? null : undefined;
  }

  function remember(event: NostrEvent, key: string | null): void {
    seen.set(event.id, key);
    if (seen.size > MOST_SEEN + held.list.length) seen.delete(seen.keys().next().value ?? '');
  }

  function hold(message: ChatMessage): boolean {
    const known = held.get(messageKey(refOf(message)));
    if (!known) return held.add(message);
    // its sender sent it too late, and has repeated it under a newer key
    if (!isLate(known) || isLate(message)) return false;
    held.replace({ ...known, stream: message.stream });
    return true;
  }

  function laneOf(source: EventSource): ChatMessage['lane'] {
    if (source === 'own') return undefined;
    const lane = needs.lane();
    // a kept message may have come by other relays, before the conversation moved to these
    return source === 'archive' && lane !== 'public' ? undefined : lane;
  }

  return {
    take(event, source) {
      const known = recall(event);
      // relays may have sent an event first that only the archive can confirm
      if (known === undefined || (known === null && source === 'archive')) {
        if (event.created_at < since) return false;
        const message = open(event, source);
        if (message === undefined) return false;
        if (held.isTooOld(event.created_at)) {
          // not refused: it comes again when the log reaches back that far
          if (message && source !== 'archive') keep(event, source);
          return false;
        }
        const isTaken = message !== null && message.sentAt >= since && hold({ ...message, lane: laneOf(source) });
        remember(event, isTaken ? messageKey(refOf(message)) : null);
        if (isTaken && source !== 'archive') keep(event, source, message);
        return isTaken;
      }
      // an own message stands here before a relay has returned it
      const lane = known && !known.lane && laneOf(source);
      if (!lane) return false;
      held.replace({ ...known, lane });
      return true;
    },
    hasSeen: (event) => recall(event) !== undefined,
    reachBack(sentAt) {
      since = Math.min(since, sentAt);
    },
    judgeAnew(counts) {
      held.keepOnly(counts);
      for (const [id, key] of seen) if (key === null) seen.delete(id);
    },
  };
}
