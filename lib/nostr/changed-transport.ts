import type { Transport } from './transport.ts';

/** A copy of a transport that publishes or subscribes in another way. */
export const changedTransport = (
  transport: Transport,
  { publish, subscribe }: Partial<Pick<Transport, 'publish' | 'subscribe'>>,
): Transport => ({
  publish: publish ?? ((event) => transport.publish(event)),
  subscribe: subscribe ?? ((...wanted) => transport.subscribe(...wanted)),
  close: () => transport.close(),
  get connected() {
    return transport.connected !== false;
  },
  onConnection: (listener) => transport.onConnection?.(listener) ?? (() => {}),
  rekey: (key, before) => transport.rekey?.(key, before),
  hold: (isHeld) => transport.hold?.(isHeld),
  checkSize: (event) => transport.checkSize?.(event),
});
