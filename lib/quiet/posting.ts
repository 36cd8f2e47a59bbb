import { ConversationClosedError } from '../chat/errors.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { hourOf } from './drop-key-table.ts';
import type { OwnDropKeys, UsedCounters } from './own-drop-keys.ts';
import { GiftWrapTooLongError, missingIn, sealDecoyGiftWrap, sealGiftWrap } from './padded-wrap.ts';
import { TOO_LONG } from './texts.ts';

/**
 * Sends one wrap in each slot of five minutes, at a random moment, whether or not a message is waiting:
 *
 *     |  wrap     |     wrap  | wrap      |      wrap |
 *        message      decoy     decoy            message
 *
 * So only the contents of a wrap may depend on waiting messages, and nothing else that happens here.
 */
export type Posting = {
  /** Resolves once a relay has the event, which takes minutes. A second call with the same event waits together with the first. */
  publish(event: NostrEvent): Promise<void>;
  /** The number of seconds until the event leaves, if relays accept it. Null when it does not wait here. */
  secondsUntil(eventId: string): number | null;
  /** The room has another key. Waiting events were made for the previous one. */
  rekey(): void;
  /** While this is true, no waiting event leaves. */
  hold(isHeld: boolean): void;
  close(): void;
};

/** The state that must survive a restart, so that the program sends no second wrap in one slot, and none to a used key. */
export type KeptPosting = { readonly slot: number; readonly used: UsedCounters };

export type PostingNeeds = {
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  readonly keys: OwnDropKeys;
  readonly kept: KeptPosting | null;
  keep(posting: KeptPosting): void;
  send(wrap: NostrEvent): Promise<unknown>;
  /** Whether this device knows which keys its person has already used. */
  isReady(): boolean;
  /** Automatic events of programs wait behind those of people. */
  canWait(event: NostrEvent): boolean;
};

type Waiting = {
  readonly event: NostrEvent;
  /** Called with the event's outcome. */
  readonly settle: ((error: Error | null) => void)[];
};
type Made = { readonly slot: number; readonly wrap: NostrEvent; readonly carries: Waiting | undefined };

export const SLOT_SECONDS = 300;
/** The number of bytes that every wrap contains. */
const QUIET_BUCKET = 4096;

const MOST_WAITING = 256;
const SLOTS_A_DAY = (24 * 60 * 60) / SLOT_SECONDS;
const RETRY_MS = 5000;
/** The time of day may change, and computers sleep. */
const LONGEST_WAIT_MS = 30_000;

const FULL = 'quiet queue is full; the relay has not taken a slot in a long time';

/** Throws the sentence for the person when the event does not fit into a wrap. */
export function checkQuietSize(event: NostrEvent): void {
  try {
    missingIn(event, QUIET_BUCKET);
  } catch (error) {
    throw error instanceof GiftWrapTooLongError ? new Error(TOO_LONG) : error;
  }
}

export function createPosting({ clock, random, keys, ...needs }: PostingNeeds): Posting {
  let queue: readonly Waiting[] = [];
  let posted = needs.kept?.slot ?? -1;
  let moment = { slot: -1, at: 0 };
  /** Sent again unchanged while relays refuse it. */
  let made: Made | null = null;
  let isHeld = true;
  let isClosed = false;
  let stopWaiting = () => {};

  const slotNow = () => Math.floor(nowSeconds(clock) / SLOT_SECONDS);

  function momentOf(slot: number): number {
    if (moment.slot !== slot) moment = { slot, at: Math.floor((slot + random()) * SLOT_SECONDS) };
    return moment.at;
  }

  function waitForNext(): void {
    const slot = slotNow();
    const at = momentOf(slot === posted ? slot + 1 : slot);
    const left = at * 1000 - clock.nowMs();
    const wait = left > 0 ? Math.min(left, LONGEST_WAIT_MS) : RETRY_MS;
    if (!isClosed) stopWaiting = clock.later(() => void post(), wait);
  }

  async function post(): Promise<void> {
    const slot = slotNow();
    try {
      if (slot !== posted && nowSeconds(clock) >= momentOf(slot)) {
        if (made?.slot !== slot) made = make(slot);
        await send(made);
      }
    } catch (error) {
      console.warn('quiet room: no wrap could be made:', error);
    }
    waitForNext();
  }

  async function send({ slot, wrap, carries }: Made): Promise<void> {
    const isTaken = await needs.send(wrap).then(
      () => true,
      () => false, // no relay is connected, or none accepts the wrap now, so it is sent again
    );
    if (!isTaken) return;
    posted = slot;
    queue = queue.filter((each) => each !== carries);
    if (carries) settle(carries, null);
  }

  function make(slot: number): Made {
    const now = nowSeconds(clock);
    const wrapping = { now, bucket: QUIET_BUCKET };
    const first = needs.isReady() && !isHeld ? inOrder()[0] : undefined;
    const key = first ? drawKey(hourOf(now)) : null;
    needs.keep({ slot, used: keys.used }); // stored before the wrap leaves
    if (!first || !key) return { slot, wrap: sealDecoyGiftWrap(KINDS.CHAT, wrapping), carries: undefined };
    return { slot, wrap: sealGiftWrap(first.event, key, wrapping), carries: first };
  }

  /** A wrap has to leave whatever fails, because silence would reveal that the others contained messages. */
  function drawKey(hour: number): string | null {
    try {
      return keys.draw(hour);
    } catch (error) {
      console.warn('quiet room: words have to wait:', error);
      return null;
    }
  }

  const inOrder = (): readonly Waiting[] =>
    queue.toSorted((a, b) => Number(needs.canWait(a.event)) - Number(needs.canWait(b.event)));

  function refuseAll(error: Error): void {
    const refused = queue;
    queue = [];
    for (const waiting of refused) settle(waiting, error);
  }

  waitForNext();
  return {
    async publish(event) {
      checkQuietSize(event);
      keys.left(hourOf(nowSeconds(clock))); // throws when a lease cannot be read
      if (queue.length >= MOST_WAITING) throw new Error(FULL);
      await new Promise<void>((resolve, reject) => {
        const own = (error: Error | null) => (error ? reject(error) : resolve());
        const known = queue.find((each) => each.event.id === event.id);
        if (known) known.settle.push(own);
        else queue = [...queue, { event, settle: [own] }];
      });
    },
    secondsUntil(eventId) {
      let ahead = inOrder().findIndex(({ event }) => event.id === eventId);
      if (ahead < 0) return null;
      const isGone = posted === slotNow() || made?.slot === slotNow();
      const first = slotNow() + (isGone ? 1 : 0);
      let hour = -1;
      let left = 0;
      for (let slot = first; slot < first + SLOTS_A_DAY; slot++) {
        if (hour !== hourOf(slot * SLOT_SECONDS)) {
          hour = hourOf(slot * SLOT_SECONDS);
          left = keys.left(hour);
        }
        if (left-- > 0 && ahead-- === 0) return (slot + 1) * SLOT_SECONDS - nowSeconds(clock);
      }
      return null;
    },
    rekey() {
      made = null;
      refuseAll(new ConversationClosedError());
    },
    hold(next) {
      if (next) made = null;
      isHeld = next;
    },
    close() {
      isClosed = true;
      stopWaiting();
      refuseAll(new Error('this conversation has closed'));
    },
  };
}

function settle(waiting: Waiting, error: Error | null): void {
  for (const each of waiting.settle) each(error);
}
