import { createBoardChunkAssembler } from '../../chat/board-chunks.ts';
import { createEarlyEvents, LONGEST_WAIT_SECONDS } from '../../chat/early-events.ts';
import { newestStored } from '../../chat/stored-page.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { RoomChannel } from '../../session/room-channel.ts';
import { type BoardChange, isBoardChange } from './board-change.ts';
import { READ_BEHIND_SECONDS } from './newcomers-copy.ts';

/** What others write on the room's board. */
export type Incoming = {
  /** Nothing is missing any more that relays had when it began to read. */
  readonly isCaughtUp: boolean;
  /** Reads everything anew, as whoever comes into the room now. */
  listen(): void;
  stop(): void;
  /** This device has sent it. */
  know(eventId: string): void;
  close(): void;
};

export type IncomingChange = BoardChange & { readonly isCurrent: boolean };

export type IncomingNeeds = {
  /** What relays had, the oldest first. */
  onStored(changes: readonly IncomingChange[]): void;
  onChange(change: IncomingChange): void;
};

const PAGE = 500;

export function createIncoming(channel: RoomChannel, { onStored, onChange }: IncomingNeeds): Incoming {
  const { clock, transport } = channel;
  const pieces = createBoardChunkAssembler();
  const early = createEarlyEvents(clock, take);
  /** Only those that opened: anybody can send events with the tag of this channel. */
  const known = new Set<string>();
  let reading = new AbortController();
  let unsubscribe = () => {};
  /** Until all have come: changes build on those before them, and relays give the newest first. */
  let stored: IncomingChange[] | null = [];
  let wholeAt = Number.NEGATIVE_INFINITY;

  const isNew = ({ id }: NostrEvent) => !known.has(id);

  function take(event: NostrEvent): void {
    if (!isNew(event) || early.has(event)) return;
    const message = channel.read(event);
    // whoever was removed can still write under the keys from before, also under another name, and a board unlearns nothing
    if (!message?.board || !(message.isCurrent || channel.isMember(message.participant))) return;
    if (early.holdBack(event, message)) return;
    known.add(event.id);
    const whole = pieces.add(message.participant, message.board);
    if (!whole || !isBoardChange(whole.bytes)) return;
    const change = { ...whole, at: message.sentAt, isCurrent: message.isCurrent };
    if (!stored) {
      onChange(change);
      return;
    }
    stored.push(change);
    if (change.kind === 'snapshot') wholeAt = Math.max(wholeAt, change.at);
  }

  /** Down to a whole board, and a day behind it. */
  async function readOn(from: number, { signal }: AbortController): Promise<void> {
    let until = from;
    while (until > 0 && until >= wholeAt - READ_BEHIND_SECONDS) {
      const filter = { ...channel.all(), until, limit: PAGE };
      const page = await newestStored(transport, filter, signal, undefined, isNew);
      // without a connection nobody has answered, and everything is asked anew with the next one
      if (signal.aborted || transport.connected === false) return;
      for (const event of page.events) take(event);
      // events of one second may fill a page
      until = page.since < until ? page.since : until - 1;
    }
    const changes = stored ?? [];
    stored = null;
    onStored(changes.sort((a, b) => a.at - b.at));
  }

  function stop(): void {
    reading.abort();
    unsubscribe();
    unsubscribe = () => {};
    pieces.clear();
    known.clear();
    stored = [];
    wholeAt = Number.NEGATIVE_INFINITY;
  }

  return {
    get isCaughtUp() {
      return stored === null;
    },
    listen() {
      stop();
      const now = new AbortController();
      reading = now;
      let isAnswered = false;
      unsubscribe = transport.subscribe(
        [{ ...channel.all(), limit: PAGE }],
        (event) => now.signal.aborted || take(event),
        (wholeSince) => {
          if (isAnswered || now.signal.aborted) return;
          isAnswered = true;
          void readOn(wholeSince?.[0] ?? nowSeconds(clock) + LONGEST_WAIT_SECONDS, now);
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
