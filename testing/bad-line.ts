import { isEphemeralKind } from 'nostr-tools/kinds';
import type { Clock } from '../lib/flow/clock.ts';
import { createListeners } from '../lib/flow/listeners.ts';
import type { Filter, NostrEvent } from '../lib/nostr/event.ts';
import type { Transport } from '../lib/nostr/transport.ts';

export type BadLine = Transport & {
  /** Nothing gets through until `mend`. */
  cut(): void;
  /** The relay tells again what it has kept. */
  mend(): void;
};

type Ask = { readonly filters: readonly Filter[]; readonly onEvent: Parameters<Transport['subscribe']>[1] };

const LONGEST_WAY_MS = 400;

/** A connection that delivers late, twice and out of order, loses what relays do not keep, and forgets to confirm. */
export function createBadLine(
  transport: Transport,
  clock: Clock,
  random: () => number,
  mayLose = ({ kind }: NostrEvent) => isEphemeralKind(kind),
): BadLine {
  const asks = new Map<Ask, () => void>();
  const connection = createListeners();
  let isCut = false;

  function deliver({ onEvent }: Ask, event: NostrEvent): void {
    const copies = mayLose(event) && random() < 0.1 ? 0 : random() < 0.1 ? 2 : 1;
    for (let copy = 0; copy < copies; copy++) clock.later(() => isCut || onEvent(event), random() * LONGEST_WAY_MS);
  }

  const open = (ask: Ask, onStoredEnd?: () => void) =>
    asks.set(
      ask,
      transport.subscribe(
        ask.filters,
        (event) => isCut || !asks.has(ask) || deliver(ask, event),
        // while the line is down, the relay does not say that this was all
        () => isCut || clock.later(() => onStoredEnd?.(), LONGEST_WAY_MS),
      ),
    );

  return {
    ...transport,
    get connected() {
      return !isCut;
    },
    onConnection: connection.add,
    async publish(event) {
      if (isCut) throw new Error('no relay could be reached');
      await transport.publish(event);
      if (random() < 0.1) throw new Error('no relay answered in time');
    },
    subscribe(filters, onEvent, onStoredEnd) {
      const ask = { filters, onEvent: (event: NostrEvent) => asks.has(ask) && onEvent(event) };
      open(ask, onStoredEnd);
      return () => {
        asks.get(ask)?.();
        asks.delete(ask);
      };
    },
    cut() {
      isCut = true;
      connection.tell();
    },
    mend() {
      if (!isCut) return;
      isCut = false;
      for (const [ask, unsubscribe] of [...asks]) {
        unsubscribe();
        open(ask);
      }
      connection.tell();
    },
  };
}
