import { type ChatMessage, compareMessages, messageKey, refOf } from './message.ts';

/** The newest messages of one conversation, and no more of them than fit. */
export type HeldMessages = {
  /** Oldest first. */
  readonly list: readonly ChatMessage[];
  /** By `messageKey`. */
  get(key: string): ChatMessage | undefined;
  /** False when it is here already, or when its device says too much. What no longer fits goes, oldest first. */
  add(message: ChatMessage): boolean;
  /** Whether something of that time would have to go at once. */
  isTooOld(sentAt: number): boolean;
  /** Puts another text of the same message, with the same time, in its place. */
  replace(message: ChatMessage): void;
  /** What one device sent within a minute of that time. */
  sentNear(device: string, sentAt: number): readonly ChatMessage[];
  keepOnly(stays: (message: ChatMessage) => boolean): void;
  /** Makes room for older messages. */
  grow(count: number): void;
};

/** So many of the newest a log shows at first. */
export const WINDOW_MESSAGES = 500;

/** Every reader leaves out what a device says beyond this, so a writer must not say it. */
export const MAX_MESSAGES_A_MINUTE = 30;
export const MINUTE_SECONDS = 60;

/**
 * Whether a device may say no more at that time, by what it sent around it. The minute before and the minute after count apart:
 * what a bad line held back comes into the middle of what was said since.
 */
export function isTooMuch(said: readonly ChatMessage[], sentAt: number): boolean {
  const countIn = (from: number, to: number) => said.filter((each) => each.sentAt >= from && each.sentAt <= to).length;
  const most = Math.max(countIn(sentAt - MINUTE_SECONDS, sentAt), countIn(sentAt, sentAt + MINUTE_SECONDS));
  return most >= MAX_MESSAGES_A_MINUTE;
}

export function createHeldMessages(limit: number): HeldMessages {
  const list: ChatMessage[] = [];
  const byKey = new Map<string, ChatMessage>();

  /** Where the first message stands that does not belong before. */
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

  function sentNear(device: string, sentAt: number): readonly ChatMessage[] {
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
      // from there on: two people may use one id in the same millisecond, and then stand side by side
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
