import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { BoardRelays } from '../ports.ts';

export type ChannelNeeds = {
  readonly addresses: readonly string[];
  openRelays(addresses: readonly string[]): BoardRelays;
  readonly filters: readonly Filter[];
  hear(event: NostrEvent): void;
  /** A relay has begun to listen. It knows nothing of what was said before. */
  opened?(): void;
};

/** For what relays pass on and do not keep. */
export type Channel = {
  readonly relays: Pick<BoardRelays, 'stored'>;
  /** Whether any relay listens now. */
  isHeard(): boolean;
  /** Sends an event, which also reaches all who listen on these relays. */
  send(event: NostrEvent): void;
  close(): void;
};

const MOST_RELAYS = 16;

export function openChannel({ addresses, openRelays, filters, hear, opened }: ChannelNeeds): Channel {
  const relays = openRelays([...new Set(addresses)].slice(0, MOST_RELAYS));
  const heardAt = new Set<string>();
  let isOpen = true;
  const end = relays.live(filters, {
    event: (event) => isOpen && hear(event),
    line(relay, isHeard) {
      if (isHeard) heardAt.add(relay);
      else heardAt.delete(relay);
      if (isOpen && isHeard) opened?.();
    },
  });
  return {
    relays,
    isHeard: () => heardAt.size > 0,
    send: (event) => void (isOpen && relays.send(event)),
    close() {
      if (!isOpen) return;
      isOpen = false;
      end();
      relays.close();
    },
  };
}
