import type { Transport } from './transport.ts';

/** Reaches no relay, so that a conversation shows only what this device has kept and waits for nothing else. */
export const offlineTransport: Transport = {
  connected: false,
  async publish() {
    throw new Error('Reconnect before sending to this room.');
  },
  subscribe(_filters, _onEvent, onStoredEnd) {
    onStoredEnd?.();
    return () => {};
  },
  close() {},
};
