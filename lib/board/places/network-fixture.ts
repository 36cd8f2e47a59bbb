import type { NostrEvent } from '../../nostr/event.ts';
import { matchesAny } from '../../nostr/filter.ts';
import type { BoardRelays, Publication } from '../ports.ts';

/** Relays at whatever address, which keep all that they take. */
export function createNetwork() {
  const relays = new Map<string, Map<string, NostrEvent>>();
  const silent = new Set<string>();
  const refusing = new Set<string>();
  const lines = new Set<{ readonly addresses: readonly string[]; readonly hear: Parameters<BoardRelays['live']>[1] }>();
  const relay = (address: string) => {
    const held = relays.get(address) ?? new Map<string, NostrEvent>();
    relays.set(address, held);
    return held;
  };

  const storedAt =
    (asked: readonly string[]): BoardRelays['stored'] =>
    async (filters, onEvent) => {
      const heard = asked.filter((address) => !silent.has(address));
      for (const address of heard) {
        for (const event of [...relay(address).values()]) if (matchesAny(filters, event)) onEvent(event, address);
      }
      return { queried: asked, eosed: heard, unavailable: asked.filter((address) => silent.has(address)) };
    };

  function publish(address: string, event: NostrEvent): Publication {
    if (silent.has(address)) return { status: 'unavailable' };
    if (refusing.has(address)) return { status: 'refused', retryable: false, reason: 'blocked: not here' };
    const isNew = !relay(address).has(event.id);
    relay(address).set(event.id, event);
    for (const { addresses, hear } of isNew ? lines : []) if (addresses.includes(address)) hear.event(event, address);
    return { status: 'returned' };
  }

  return {
    relay,
    silent,
    refusing,
    openRelays: (addresses: readonly string[]): BoardRelays => ({
      stored: storedAt(addresses),
      storedSoon: storedAt(addresses),
      storedAt: (address) => storedAt([address]),
      live(_filters, hear) {
        const line = { addresses, hear };
        lines.add(line);
        for (const address of addresses) if (!silent.has(address)) hear.line(address, true);
        return () => void lines.delete(line);
      },
      publish: async (address, event) => publish(address, event),
      send() {},
      close() {},
    }),
  };
}
