import { createEarlyEvents, LONGEST_WAIT_SECONDS } from '../chat/early-events.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { ChannelMessage, RoomChannel } from './room-channel.ts';

/** What others say on a channel of the room. Each event counts once. */
export type ChannelReading = {
  /** Nothing is missing any more that relays had when it began to read. */
  readonly isCaughtUp: boolean;
  /** Reads everything anew, as whoever comes into the room now. */
  listen(): void;
  stop(): void;
  /** This device has sent it. */
  know(eventId: string): void;
  close(): void;
};

export type ChannelReadingNeeds<Item> = {
  isWanted(message: ChannelMessage): boolean;
  /** Null while parts of it are missing. */
  read(message: ChannelMessage): Item | null;
  /** Of a room that is only watched: from when on it is of interest, in whole seconds, and how much of it. Null reads everything. */
  span?(): { readonly since: number; readonly most: number } | null;
  /** Whether what was said up to then is wanted as well, when relays have given so much. */
  readsOn?(until: number, stored: readonly Item[]): boolean;
  /** What relays had, in no order. */
  onStored(items: Item[]): void;
  onItem(item: Item): void;
  /** Nothing counts any more of what was read. */
  forget?(): void;
};

const PAGE = 500;

export function createChannelReading<Item>(channel: RoomChannel, needs: ChannelReadingNeeds<Item>): ChannelReading {
  const { clock, transport } = channel;
  const early = createEarlyEvents(clock, take);
  /** Only those that opened: anybody can send events with the tag of this channel. */
  const known = new Set<string>();
  let reading = new AbortController();
  let unsubscribe = () => {};
  /** Until all have come: most say nothing before those that they follow, and relays give the newest first. */
  let stored: Item[] | null = [];

  const isNew = ({ id }: NostrEvent) => !known.has(id);

  function take(event: NostrEvent): void {
    if (!isNew(event) || early.has(event)) return;
    const message = channel.read(event);
    if (!message || !needs.isWanted(message) || early.holdBack(event, message)) return;
    known.add(event.id);
    const item = needs.read(message);
    if (item === null) return;
    if (stored) stored.push(item);
    else needs.onItem(item);
  }

  /** Strangers can send as much as they like with the tag of this channel, so only what opened counts as read. */
  async function readOn(from: number, span: { since: number; most: number } | null, signal: AbortSignal) {
    const mayReadOn = (until: number, items: readonly Item[]) =>
      until > (span?.since ?? 0) && !(span && items.length >= span.most) && needs.readsOn?.(until, items) !== false;
    let until = from;
    while (mayReadOn(until, stored ?? [])) {
      const filter = { ...channel.all(), ...(span && { since: span.since }), until, limit: PAGE };
      const page = await newestStored(transport, filter, signal, undefined, isNew);
      // without a connection nobody has answered, and everything is asked anew with the next one
      if (signal.aborted || transport.connected === false) return;
      for (const event of page.events) take(event);
      // events of one second may fill a page
      until = page.since < until ? page.since : until - 1;
    }
    const items = stored ?? [];
    stored = null;
    needs.onStored(items);
  }

  function stop(): void {
    reading.abort();
    unsubscribe();
    unsubscribe = () => {};
    known.clear();
    stored = [];
    needs.forget?.();
  }

  return {
    get isCaughtUp() {
      return stored === null;
    },
    listen() {
      stop();
      reading = new AbortController();
      const { signal } = reading;
      const span = needs.span?.() ?? null;
      const part = span ? { since: span.since, limit: span.most } : { limit: PAGE };
      let isAnswered = false;
      unsubscribe = transport.subscribe(
        [{ ...channel.all(), ...part }],
        (event) => signal.aborted || take(event),
        (wholeSince) => {
          if (isAnswered || signal.aborted) return;
          isAnswered = true;
          void readOn(wholeSince?.[0] ?? nowSeconds(clock) + LONGEST_WAIT_SECONDS, span, signal);
        },
        undefined,
        isNew,
      );
    },
    stop,
    know: (eventId) => void known.add(eventId),
    close() {
      stop();
      early.close();
    },
  };
}
