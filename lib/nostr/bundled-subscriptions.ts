import { matchesAny } from './filter.ts';
import type { NewSince, Transport } from './transport.ts';

/** The part of a transport that reads and writes, without the right to close it. */
export type Line = Pick<
  Transport,
  'publish' | 'subscribe' | 'describe' | 'checkSize' | 'closed' | 'connected' | 'onConnection'
> & {
  /**
   * Announces a subscription that will be made before the promise resolves. A transport that bundles subscriptions waits for
   * it.
   */
  expect?(subscribed: Promise<void>): void;
};

type Subscribe = Transport['subscribe'];
type Subscription = {
  readonly filters: Parameters<Subscribe>[0];
  readonly onEvent: Parameters<Subscribe>[1];
  readonly onStoredEnd: Parameters<Subscribe>[2];
  readonly newSince: NewSince | undefined;
};

/**
 * Relays allow only a limited number of subscriptions on a connection. This makes a single one out of all, and renews it once
 * when others were added. All readers then get the stored events again, and their end.
 */
export function bundleSubscriptions(transport: Line): Line {
  const current = new Set<Subscription>();
  let end = () => {};
  let isDue = false;
  let expected = 0;

  function askSoon(): void {
    if (isDue) return;
    isDue = true;
    queueMicrotask(askWhenAllAreThere);
  }

  function askWhenAllAreThere(): void {
    if (isDue && expected === 0) ask();
  }

  function ask(): void {
    isDue = false;
    // its owner may have closed it since the readers subscribed
    if (transport.closed) return;
    const endPrevious = end;
    const asked = [...current];
    const stillWanted = () => asked.filter((each) => current.has(each));
    end = () => {};
    if (asked.length > 0) {
      end = transport.subscribe(
        asked.flatMap(({ filters }) => filters),
        (event, ...origin) => {
          for (const { filters, onEvent } of stillWanted()) if (matchesAny(filters, event)) onEvent(event, ...origin);
        },
        (wholeSince) => {
          let at = 0;
          for (const each of asked) {
            const own = wholeSince?.slice(at, at + each.filters.length);
            at += each.filters.length;
            if (current.has(each)) each.onStoredEnd?.(own);
          }
        },
        {
          newSince: (askedAt) =>
            asked.flatMap(({ filters, newSince }) => newSince?.(askedAt) ?? filters.map(() => undefined)),
        },
      );
    }
    endPrevious(); // only now, so that no event falls between the two subscriptions
  }

  function subscribe(...wanted: Parameters<Subscribe>): () => void {
    const [filters, onEvent, onStoredEnd, { newSince } = {}] = wanted;
    // a request for the past alone ends soon, and is no reason to repeat all others
    if (filters.every(({ until }) => until !== undefined)) return transport.subscribe(...wanted);
    const subscription = { filters, onEvent, onStoredEnd, newSince };
    current.add(subscription);
    askSoon();
    return () => {
      current.delete(subscription);
      if (current.size === 0) askSoon();
    };
  }

  return {
    subscribe,
    expect(subscribed) {
      expected++;
      void subscribed.finally(() => {
        expected--;
        askWhenAllAreThere();
      });
    },
    publish: (event) => transport.publish(event),
    describe: () => transport.describe?.() ?? [],
    get closed() {
      return transport.closed ?? false;
    },
    get connected() {
      return transport.connected ?? true;
    },
    onConnection: (listener) => transport.onConnection?.(listener) ?? (() => {}),
  };
}
