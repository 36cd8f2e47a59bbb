import { matchesAny } from './filter.ts';
import type { Transport } from './transport.ts';

/** What a part of the program needs to read and write, but not to end it. */
export type Line = Pick<Transport, 'publish' | 'subscribe' | 'connected' | 'onConnection'>;

type Subscribe = Transport['subscribe'];
type Subscription = {
  readonly filters: Parameters<Subscribe>[0];
  readonly onEvent: Parameters<Subscribe>[1];
  readonly onStoredEnd: Parameters<Subscribe>[2];
};

/**
 * Relays allow only so many subscriptions on a connection. Makes a single one of all that are there, and asks anew, once, when
 * others have been added: everybody then gets what is stored again, and its end.
 */
export function bundleSubscriptions(transport: Line): Line {
  const current = new Set<Subscription>();
  let end = () => {};
  let isDue = false;

  function askSoon(): void {
    if (isDue) return;
    isDue = true;
    queueMicrotask(ask);
  }

  function ask(): void {
    isDue = false;
    const endPrevious = end;
    const asked = [...current];
    const stillWanted = () => asked.filter((each) => current.has(each));
    end = () => {};
    if (asked.length > 0) {
      end = transport.subscribe(
        asked.flatMap(({ filters }) => filters),
        (event, source) => {
          for (const { filters, onEvent } of stillWanted()) if (matchesAny(filters, event)) onEvent(event, source);
        },
        () => {
          for (const { onStoredEnd } of stillWanted()) onStoredEnd?.();
        },
      );
    }
    endPrevious(); // only now, so that no event falls between the two
  }

  function subscribe(...wanted: Parameters<Subscribe>): () => void {
    const [filters, onEvent, onStoredEnd] = wanted;
    // a question about the past alone is soon over, and no reason to ask everything again
    if (filters.every(({ until }) => until !== undefined)) return transport.subscribe(...wanted);
    const subscription = { filters, onEvent, onStoredEnd };
    current.add(subscription);
    askSoon();
    return () => {
      current.delete(subscription);
      if (current.size === 0) askSoon();
    };
  }

  return {
    subscribe,
    publish: (event) => transport.publish(event),
    get connected() {
      return transport.connected ?? true;
    },
    onConnection: (listener) => transport.onConnection?.(listener) ?? (() => {}),
  };
}
