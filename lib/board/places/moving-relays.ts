import type { BoardRelays } from '../ports.ts';

/** The relays of a board, which may be others tomorrow. Listeners stay connected across a move. */
export type MovingRelays = BoardRelays & {
  readonly addresses: readonly string[];
  moveTo(addresses: readonly string[]): void;
};

type Listening = {
  readonly filters: Parameters<BoardRelays['live']>[0];
  readonly hear: Parameters<BoardRelays['live']>[1];
};

export function createMovingRelays(
  open: (addresses: readonly string[]) => BoardRelays,
  first: readonly string[],
): MovingRelays {
  const lines = new Map<Listening, () => void>();
  let addresses = first;
  let relays = open(first);
  const nowhere = (relay: string): ReturnType<BoardRelays['storedAt']> => {
    return async () => ({ queried: [relay], eosed: [], unavailable: [relay] });
  };

  return {
    get addresses() {
      return addresses;
    },
    stored: (...query) => relays.stored(...query),
    storedSoon: (...query) => relays.storedSoon(...query),
    // a step may still be at work with a relay that the board has left
    storedAt: (relay) => (addresses.includes(relay) ? relays.storedAt(relay) : nowhere(relay)),
    live(filters, hear) {
      const listening = { filters, hear };
      lines.set(listening, relays.live(filters, hear));
      return () => {
        lines.get(listening)?.();
        lines.delete(listening);
      };
    },
    publish: async (relay, event, signal) =>
      addresses.includes(relay) ? relays.publish(relay, event, signal) : { status: 'unavailable' },
    send: (event) => relays.send(event),
    close: () => relays.close(),
    moveTo(next) {
      if (next.length === 0 || String(next) === String(addresses)) return;
      const before = { relays, addresses };
      addresses = next;
      relays = open(next);
      for (const [listening, end] of [...lines]) {
        end();
        for (const relay of before.addresses) listening.hear.line(relay, false);
        lines.set(listening, relays.live(listening.filters, listening.hear));
      }
      before.relays.close();
    },
  };
}
