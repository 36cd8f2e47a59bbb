import type { Transport } from '../lib/nostr/transport.ts';

/** The same transport, and how many subscriptions were opened on it and are open. */
export function countSubscriptions(transport: Transport) {
  const count = { opened: 0, open: 0 };
  const subscribe: Transport['subscribe'] = (...wanted) => {
    count.opened++;
    count.open++;
    const end = transport.subscribe(...wanted);
    return () => {
      count.open--;
      end();
    };
  };
  return { transport: { ...transport, subscribe }, count };
}
