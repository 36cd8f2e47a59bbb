import { createEarlyEvents, LONGEST_WAIT_SECONDS } from '../chat/early-events.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { ChannelMessage, RoomChannel } from './room-channel.ts';

/** Reads the events of other members on a channel of the room. Each event counts once. */
export type ChannelReading = {
  /** Everything has been read that relays had when the reading began. */
  readonly isCaughtUp: boolean;
  /** Reads everything anew, as a device that opens the room now. */
  listen(): void;
  stop(): void;
  /** Marks an event as known, because this device has sent it. */
  know(eventId: string): void;
  close(): void;
};

export type ChannelReadingNeeds<Item> = {
  isWanted(message: ChannelMessage): boolean;
  /** Null while parts of the item are missing. */
  read(message: ChannelMessage): Item | null;
  /** For a room that is only watched: the time from which messages matter, and how many. Null reads everything. */
  span?(): { readonly since: Seconds; readonly most: number } | null;
  /** Whether messages up to that time are wanted as well, when relays have returned so many. */
  readsOn?(until: Seconds, stored: readonly Item[]): boolean;
  /** The items that relays had stored, in no particular order. */
  onStored(items: Item[]): void;
  onItem(item: Item): void;
  /** Called when everything that was read becomes invalid. */
  forget?(): void;
};

const PAGE = 500;

export function createChannelReading<Item>(channel: RoomChannel, needs: ChannelReadingNeeds<Item>): ChannelReading {
  const { clock, transport } = channel;
  const early = createEarlyEvents(clock, { arrive: take, readAgain: () => reading.signal.aborted || listen() });
  /** Only events that could be opened, because anybody can send events with the tag of this channel. */
  const known = new Set<string>();
  let reading = new AbortController();
  let unsubscribe = () => {};
  /** Collected until all have come, because most items need the ones before them, and relays send the newest first. */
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

  /** Strangers can send any number of events with the tag of this channel, so only those that could be opened count as read. */
  async function readOn(from: number, span: { since: Seconds; most: number } | null, signal: AbortSignal) {
    const mayReadOn = (until: Seconds, items: readonly Item[]) =>
      until > (span?.since ?? 0) && !(span && items.length >= span.most) && needs.readsOn?.(until, items) !== false;
    let until = from;
    while (mayReadOn(until, stored ?? [])) {
      const filter = { ...channel.all(), ...(span && { since: span.since }), until, limit: PAGE };
      const page = await newestStored(transport, filter, signal, { wants: isNew, mostAreEnough: true });
      // without a connection there is no answer, and everything is requested anew with the next one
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

  function listen(): void {
    stop();
    reading = new AbortController();
    const { signal } = reading;
    const span = needs.span?.() ?? null;
    const part = span ? { since: span.since, limit: span.most } : { limit: PAGE };
    let isAnswered = false;
    const answered = (wholeSince?: readonly number[]) => {
      if (isAnswered || signal.aborted) return;
      isAnswered = true;
      void readOn(wholeSince?.[0] ?? nowSeconds(clock) + LONGEST_WAIT_SECONDS, span, signal);
    };
    unsubscribe = transport.subscribe(
      [{ ...channel.all(), ...part }],
      (event) => signal.aborted || take(event),
      answered,
      { wants: isNew, onMostAnswered: answered },
    );
  }

  return {
    get isCaughtUp() {
      return stored === null;
    },
    listen,
    stop,
    know: (eventId) => void known.add(eventId),
    close() {
      stop();
      early.close();
    },
  };
}
