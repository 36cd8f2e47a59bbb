import type { NostrEvent } from '../lib/nostr/event.ts';
import type { Transport } from '../lib/nostr/transport.ts';

export type LateLine = Transport & {
  /** Keeps back what is true of. */
  keepBack(isLate: (event: NostrEvent) => boolean): void;
  /** Lets everything through again, but not what was kept back. */
  forget(): void;
  /** Lets everything through again, first what was kept back. */
  deliver(): void;
};

/** A connection on which some events come late, or only to a client that asks again. */
export function createLateLine(transport: Transport): LateLine {
  let isLate: (event: NostrEvent) => boolean = () => false;
  let late: (() => void)[] = [];
  const forget = () => {
    isLate = () => false;
    late = [];
  };
  return {
    ...transport,
    subscribe(filters, onEvent, onStoredEnd) {
      let isOver = false;
      const hear = (event: NostrEvent) => isOver || onEvent(event);
      const unsubscribe = transport.subscribe(
        filters,
        (event) => void (isLate(event) ? late.push(() => hear(event)) : hear(event)),
        onStoredEnd,
      );
      return () => {
        isOver = true;
        unsubscribe();
      };
    },
    keepBack(test) {
      isLate = test;
    },
    forget,
    deliver() {
      const waiting = late;
      forget();
      for (const hear of waiting) hear();
    },
  };
}
