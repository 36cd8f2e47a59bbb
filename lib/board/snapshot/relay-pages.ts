import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { BoardRelays } from '../ports.ts';
import type { SnapshotReadBounds, SnapshotReadInput } from './read-input.ts';

type RelayPagesNeeds = Pick<SnapshotReadInput, 'relays' | 'counting'> & {
  readonly stored: BoardRelays['stored'];
  readonly filter: Filter;
  readonly bounds: Pick<SnapshotReadBounds, 'page' | 'rounds'>;
  readonly signal?: AbortSignal | undefined;
  take(event: NostrEvent, relay: string): void;
};

type Relay = {
  readonly address: string;
  /** Without its answer, nothing is known. */
  readonly isCounting: boolean;
  state: 'reading' | 'finished' | 'dropped';
  /** The number of events on the latest page. `oldest` is the date of the oldest of them. */
  events: number;
  oldest: number;
};

const NONE = { events: 0, oldest: Number.POSITIVE_INFINITY };

/**
 * Reads relays side by side, the newest events first. Each call reads one more page, and gives the date back to which every relay has
 * been read by then: -Infinity when that is all. Null when too few of them can be read.
 */
export function createRelayPages(needs: RelayPagesNeeds): () => Promise<number | null> {
  const { stored, filter, bounds, signal, take } = needs;
  const relays = needs.relays.map(
    (address): Relay => ({ address, isCounting: needs.counting.includes(address), state: 'reading', ...NONE }),
  );
  const reading = () => relays.filter(({ state }) => state === 'reading');
  let readUntil: number | undefined;
  let rounds = 0;

  function hear(event: NostrEvent, source?: string): void {
    signal?.throwIfAborted();
    const relay = reading().find(({ address }) => address === source);
    if (!relay) return;
    relay.events += 1;
    relay.oldest = Math.min(relay.oldest, event.created_at);
    take(event, relay.address);
  }

  async function readPage(): Promise<void> {
    for (const relay of reading()) Object.assign(relay, NONE);
    const until = readUntil;
    const page = { ...filter, limit: bounds.page, ...(until !== undefined && { until }) };
    const { eosed } = await stored([page], hear, signal);
    signal?.throwIfAborted();
    for (const relay of reading()) {
      const isFull = relay.events >= bounds.page;
      const isStuck = isFull && until !== undefined && relay.oldest >= until;
      if (isStuck || !eosed.includes(relay.address)) relay.state = 'dropped';
      else if (!isFull) relay.state = 'finished';
    }
  }

  return async () => {
    if (rounds < bounds.rounds) await readPage();
    else for (const relay of reading()) relay.state = 'dropped';
    rounds += 1;
    const dropped = relays.filter(({ state }) => state === 'dropped');
    if (dropped.length === relays.length || dropped.some(({ isCounting }) => isCounting)) return null;
    // the relay that has come least far: the others tell some events again
    readUntil = Math.max(Number.NEGATIVE_INFINITY, ...reading().map(({ oldest }) => oldest));
    return readUntil;
  };
}
