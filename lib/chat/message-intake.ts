import type { NostrEvent } from '../nostr/event.ts';
import type { HeldMessages } from './held-messages.ts';
import type { LateWords } from './late-words.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';

/**
 * Relays pass on by themselves what is `live`, and say what is `new` when somebody comes back who lacks nothing else. All else
 * that they are asked for comes from a `relay`. `own` is what this device has just sent, and no relay has given back yet.
 */
export type EventSource = 'live' | 'new' | 'relay' | 'archive' | 'own';

/** The way of events into a log. */
export type MessageIntake = {
  /** True when the log changed. */
  take(event: NostrEvent, source: EventSource): boolean;
  hasSeen(event: NostrEvent): boolean;
  /** Lets in messages from before the time at which the log began. */
  reachBack(sentAt: number): void;
  /** The room's keys have changed: what is here may not count any more, and what was refused may when it comes again. */
  judgeAnew(counts: (message: ChatMessage) => boolean): void;
};

export type MessageIntakeNeeds = {
  readonly held: HeldMessages;
  /** Where the log begins. Whole seconds. */
  readonly since: number;
  /** The message, null when it is refused, undefined when it has to come again later. */
  open(event: NostrEvent, source: EventSource): ChatMessage | null | undefined;
  /** With its message, when the log took it. */
  keep(event: NostrEvent, source: EventSource, message?: ChatMessage): void;
  readonly isLate: LateWords['isLate'];
};

/** Beside those of the messages that are held. */
const MOST_SEEN = 2000;

export function createMessageIntake({ held, open, keep, isLate, ...needs }: MessageIntakeNeeds): MessageIntake {
  let { since } = needs;
  /** Relays send everything more than once. With each event the key of its message, or null when it was refused. */
  const seen = new Map<string, string | null>();

  /** The message of an event that is held now, null for a refused one. One that had to go may come again. */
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
    // its sender came too late with it, and has said it again under a newer key
    if (!isLate(known) || isLate(message)) return false;
    held.replace({ ...known, stream: message.stream });
    return true;
  }

  return {
    take(event, source) {
      const lane = source === 'own' ? undefined : 'public';
      const known = recall(event);
      // relays may have been quicker with what the archive alone can vouch for
      if (known === undefined || (known === null && source === 'archive')) {
        if (event.created_at < since) return false;
        const message = open(event, source);
        if (message === undefined) return false;
        if (held.isTooOld(event.created_at)) {
          // not refused: it comes again when the log reaches back that far
          if (message && source !== 'archive') keep(event, source);
          return false;
        }
        const isTaken = message !== null && message.sentAt >= since && hold({ ...message, lane });
        remember(event, isTaken ? messageKey(refOf(message)) : null);
        if (isTaken && source !== 'archive') keep(event, source, message);
        return isTaken;
      }
      // an own message stands here before a relay has given it back
      if (!known || known.lane || !lane) return false;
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
