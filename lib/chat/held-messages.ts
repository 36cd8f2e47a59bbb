import type { Seconds } from '../flow/clock.ts';
import { type ChatMessage, compareMessages, messageKey, refOf } from './message.ts';

/** The newest messages of one conversation, up to a limit. */
export type HeldMessages = {
  /** Oldest first. */
  readonly list: readonly ChatMessage[];
  /** By `messageKey`. */
  get(key: string): ChatMessage | undefined;
  /**
   * Returns false when the message is already here, or its device sends too many. The oldest messages are removed when the
   * limit is exceeded.
   */
  add(message: ChatMessage): boolean;
  /** Whether a message of that time would be removed at once. */
  isTooOld(sentAt: Seconds): boolean;
  /** Replaces a message with another version of it, which has the same time. */
  replace(message: ChatMessage): void;
  /** The messages that one device sent within a minute of that time. */
  sentNear(device: string, sentAt: Seconds): readonly ChatMessage[];
  keepOnly(stays: (message: ChatMessage) => boolean): void;
  /** Raises the limit, for older messages. */
  grow(count: number): void;
};

/** The number of newest messages that a log shows at first. */
export const WINDOW_MESSAGES = 500;

/** Every reader leaves out the messages of a device beyond this, so a writer must not exceed it. */
export const MAX_MESSAGES_A_MINUTE = 30;
export const MINUTE_SECONDS = 60;

/**
 * Whether a device may send no more messages at that time, by the messages around it. The minute before and the minute after
 * count separately: messages that were delayed arrive between those that were sent since.
 */
export function isTooMuch(said: readonly ChatMessage[], sentAt: Seconds): boolean {
  const countIn = (from: number, to: number) => said.filter((each) => each.sentAt >= from && each.sentAt <= to).length;
  const most = Math.max(countIn(sentAt - MINUTE_SECONDS, sentAt), countIn(sentAt, sentAt + MINUTE_SECONDS));
  return most >= MAX_MESSAGES_A_MINUTE;
}

export function createHeldMessages(limit: number): HeldMessages {
  const list: ChatMessage[] = [];
  const byKey = new Map<string, ChatMessage>();

  /** The index of the first message for which `belongsBefore` is false. */
  function placeOf(belongsBefore: (held: ChatMessage) => boolean): number {
    let [low, high] = [0, list.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (belongsBefore(list[middle] as ChatMessage)) low = middle + 1;
      else high = middle;
    }
    return low;
  }
  const placeFor = (message: ChatMessage) => placeOf((held) => compareMessages(held, message) < 0);

  function sentNear(device: string, sentAt: Seconds): readonly ChatMessage[] {
    const from = placeOf((held) => held.sentAt < sentAt - MINUTE_SECONDS);
    const to = placeOf((held) => held.sentAt <= sentAt + MINUTE_SECONDS);
    return list.slice(from, to).filter((held) => held.device === device);
  }

  return {
    list,
    get: (key) => byKey.get(key),
    sentNear,
    add(message) {
      const key = messageKey(refOf(message));
      const { device, sentAt } = message;
      if (byKey.has(key) || isTooMuch(sentNear(device, sentAt), sentAt)) return false;
      list.splice(placeFor(message), 0, message);
      byKey.set(key, message);
      for (const dropped of list.splice(0, list.length - limit)) byKey.delete(messageKey(refOf(dropped)));
      return true;
    },
    isTooOld: (sentAt) => list.length >= limit && sentAt < (list[0]?.sentAt ?? 0),
    replace(message) {
      const key = messageKey(refOf(message));
      // searched from there, because two people may use one id in the same millisecond, and their messages then stand side by
      // side
      const place = list.indexOf(byKey.get(key) as ChatMessage, placeFor(message));
      list[place] = message;
      byKey.set(key, message);
    },
    keepOnly(stays) {
      let place = 0;
      for (const message of list) {
        if (stays(message)) list[place++] = message;
        else byKey.delete(messageKey(refOf(message)));
      }
      list.length = place;
    },
    grow(count) {
      limit += count;
    },
  };
}
