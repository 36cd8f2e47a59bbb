import { utf8 } from '../../crypto/bytes.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { StoredQuery, StoredQueryOutcome } from '../../session/kit.ts';
import { MAX_CONTENT_LENGTH } from '../encoding/kinds.ts';

/** An event, and the relays that gave it. */
export type StoredEvent = { readonly event: NostrEvent; readonly relays: readonly string[] };

/** Not all events could be read. That says nothing about the board: the caller waits, and asks again. */
export class SnapshotWireError extends Error {
  override readonly name = 'SnapshotWireError';
  readonly reason: string;

  constructor(reason: string) {
    super(`Join bootstrap held: ${reason}`);
    this.reason = reason;
  }
}

type BoundedQuery = {
  /** The relays in the one text that records have for each. Each has to give all that it holds. */
  readonly relays: readonly string[];
  readonly query: StoredQuery;
  readonly filter: Filter;
  readonly signal?: AbortSignal | undefined;
  /** The most events, those that several relays give counted for each. */
  readonly cap: number;
  readonly maxBytes: number;
};

const MAX_TAGS = 16;
const MAX_TAG_ENTRIES = 8;
const MAX_TAG_LENGTH = 256;

/** Throws unless all relays gave all that they hold, and no more than can be expected. */
export async function boundedStoredQuery({
  relays,
  query,
  filter,
  signal,
  cap,
  maxBytes,
}: BoundedQuery): Promise<{ readonly events: readonly StoredEvent[]; readonly sources: StoredQueryOutcome }> {
  const events: StoredEvent[] = [];
  let bytes = 0;

  function take(event: NostrEvent, relay?: string): void {
    signal?.throwIfAborted();
    if (!isBoardSized(event)) return;
    if (!relay || !relays.includes(relay) || events.length === cap) {
      throw new SnapshotWireError('stored query exceeds its bound');
    }
    bytes += utf8(JSON.stringify(event)).length;
    if (bytes > maxBytes) throw new SnapshotWireError('stored query exceeds its byte bound');
    events.push({ event, relays: [relay] });
  }

  const sources = await query([filter], take, signal);
  const { queried, eosed, unavailable } = sources;
  const isWhole = queried.length === relays.length && relays.every((relay) => eosed.includes(relay));
  if (!isWhole || unavailable.length > 0) throw new SnapshotWireError('stored query lacks EOSE');
  return { events, sources };
}

/** No event of a board is larger. One that a member made so must not keep the others from being read. */
const isBoardSized = ({ content, tags }: NostrEvent) =>
  content.length <= MAX_CONTENT_LENGTH && tags.length <= MAX_TAGS && tags.every(isShortTag);

const isShortTag = (tag: readonly string[]) =>
  tag.length <= MAX_TAG_ENTRIES && tag.every((text) => text.length <= MAX_TAG_LENGTH);
