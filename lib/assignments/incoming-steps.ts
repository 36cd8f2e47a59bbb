import { createEarlyEvents, LONGEST_WAIT_SECONDS } from '../chat/early-events.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RoomChannel } from '../session/room-channel.ts';

/** What people do with the room's assignments, as it comes. */
export type IncomingSteps = {
  /** Nothing is missing any more that relays had when it began to read. */
  readonly isCaughtUp: boolean;
  /** Reads everything anew. */
  listen(): void;
  stop(): void;
  close(): void;
};

export type IncomingStep = {
  readonly event: NostrEvent;
  readonly device: string;
  /** Whoever comes into the room now finds it as well. */
  readonly isCurrent: boolean;
  readonly isLate: boolean;
};

export type IncomingStepsNeeds = {
  /** Of a room that is only watched: since when it is of interest, in whole seconds. Null reads everything. */
  since(): number | null;
  /** Those that relays had, in no order. */
  onStored(steps: readonly IncomingStep[]): void;
  onStep(step: IncomingStep): void;
};

const PAGE = 500;
const WATCHED_STEPS = 128;

export function createIncomingSteps(channel: RoomChannel, needs: IncomingStepsNeeds): IncomingSteps {
  const { clock, transport } = channel;
  const early = createEarlyEvents(clock, take);
  /** Only those that opened: anybody can send events with the tag of this channel. */
  const known = new Set<string>();
  let reading = new AbortController();
  let unsubscribe = () => {};
  /** Until all have come: a step means nothing before those that it follows. */
  let stored: IncomingStep[] | null = [];

  const isNew = ({ id }: NostrEvent) => !known.has(id);

  function take(event: NostrEvent): void {
    if (!isNew(event) || early.has(event)) return;
    const message = channel.read(event);
    if (!message?.assignment || early.holdBack(event, message)) return;
    known.add(event.id);
    const { assignment, participant, device, isCurrent } = message;
    const isLate = channel.isRemoved(participant) || !(isCurrent || channel.isMember(participant));
    const step = { event: assignment, device, isCurrent, isLate };
    if (stored) stored.push(step);
    else needs.onStep(step);
  }

  /** Strangers can send as much as they like with the tag of this channel, so only steps count as such. */
  async function readOn(from: number, since: number | null, { signal }: AbortController): Promise<void> {
    let until = from;
    while (until > (since ?? 0) && (since === null || (stored?.length ?? 0) < WATCHED_STEPS)) {
      const filter = { ...channel.all(), ...(since !== null && { since }), until, limit: PAGE };
      const page = await newestStored(transport, filter, signal, undefined, isNew);
      // without a connection nobody has answered, and everything is asked anew with the next one
      if (signal.aborted || transport.connected === false) return;
      for (const event of page.events) take(event);
      // events of one second may fill a page
      until = page.since < until ? page.since : until - 1;
    }
    const steps = stored ?? [];
    stored = null;
    needs.onStored(steps);
  }

  function stop(): void {
    reading.abort();
    unsubscribe();
    unsubscribe = () => {};
    known.clear();
    stored = [];
  }

  return {
    get isCaughtUp() {
      return stored === null;
    },
    listen() {
      stop();
      const now = new AbortController();
      reading = now;
      const since = needs.since();
      const part = since === null ? { limit: PAGE } : { since, limit: WATCHED_STEPS };
      let isAnswered = false;
      unsubscribe = transport.subscribe(
        [Object.assign(channel.all(), part)],
        (event) => now.signal.aborted || take(event),
        (wholeSince) => {
          if (isAnswered || now.signal.aborted) return;
          isAnswered = true;
          void readOn(wholeSince?.[0] ?? nowSeconds(clock) + LONGEST_WAIT_SECONDS, since, now);
        },
        undefined,
        isNew,
      );
    },
    stop,
    close() {
      stop();
      early.close();
    },
  };
}
