import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { compareNewestFirst } from './archive-port.ts';
import type { ChatStream } from './chat-streams.ts';
import type { ConversationContext } from './conversation-context.ts';
import { LATE_SECONDS } from './late-words.ts';

/** Reads what this device's archive has of a conversation, under all keys that the room ever had. */
type KeptMessages = {
  /** The newest events up to that second, newest first. */
  newest(until: Seconds, most: number): Promise<readonly NostrEvent[]>;
  /**
   * The events of these older streams, as far as they are among the newest ones. `given` has those of all other streams. There
   * may be hundreds of older ones, and most pages need only a few.
   */
  older(
    given: readonly NostrEvent[],
    under: readonly ChatStream[],
    page: KeptSelection,
  ): Promise<readonly NostrEvent[]>;
};

type KeptSelection = { readonly most: number; readonly since?: Seconds; readonly until?: Seconds };

/** So many streams are read together at most. */
const MOST_AT_ONCE = 50;

export function createKeptMessages({
  archive,
  streams,
}: Pick<ConversationContext, 'archive' | 'streams'>): KeptMessages {
  /** By the keys of older streams, into which nothing more comes: the time from which on they have events, once that is known. */
  const beginnings = new Map<string, Seconds>();

  function read({ id }: ChatStream, { until, since, most }: KeptSelection, onIncomplete?: () => void) {
    const before = until === undefined ? undefined : { created_at: until + 1, id: '' };
    return archive.read({ kind: KINDS.CHAT, d: id, since, before, limit: most, onIncomplete });
  }

  async function readOlder(stream: ChatStream, page: KeptSelection): Promise<readonly NostrEvent[]> {
    let isWhole = page.since === undefined;
    const events = await read(stream, page, () => {
      isWhole = false;
    });
    const beginning = events.at(-1)?.created_at ?? (page.until ?? 0) + 1;
    if (isWhole && events.length < page.most) beginnings.set(stream.epoch, beginning);
    return events;
  }

  async function older(given: readonly NostrEvent[], under: readonly ChatStream[], page: KeptSelection) {
    const { most, since = 0, until = Number.POSITIVE_INFINITY } = page;
    let found: readonly NostrEvent[] = [];
    let left = under.filter(({ epoch }) => (beginnings.get(epoch) ?? 0) <= until);
    let count = 0;
    for (let atOnce = 1; left.length > 0; ) {
      const oldest = newestOf([...given, ...found], most)[most - 1]?.created_at ?? since;
      // members may have used a lost key long after the room had left it
      left = left.filter(({ lost, leftAt }) => lost || leftAt + LATE_SECONDS >= oldest);
      const read = await Promise.all(left.slice(0, atOnce).map((stream) => readOlder(stream, page)));
      found = [...found, ...read.flat()];
      left = left.slice(atOnce);
      count += atOnce;
      // as many as fill the page when in each as much was said as in those before: one, or dozens
      const missing = most - given.length - found.length;
      atOnce = Math.min(MOST_AT_ONCE, Math.max(1, Math.ceil((missing * count) / Math.max(count, found.length))));
    }
    return found;
  }

  return {
    older,
    async newest(until, most) {
      const page = { until, most };
      const given = (await Promise.all(streams.list.map((stream) => read(stream, page)))).flat();
      return newestOf([...given, ...(await older(given, streams.older, page))], most);
    },
  };
}

const newestOf = (events: readonly NostrEvent[], most: number): readonly NostrEvent[] =>
  events.toSorted(compareNewestFirst).slice(0, most);
