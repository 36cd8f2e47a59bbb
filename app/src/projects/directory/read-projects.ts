import { createInboxReading, type InboxReadingNeeds } from '../../people/inbox/read-inbox.ts';
import type { InboxPool } from '../../people/inbox/read-relay.ts';
import { PROJECT_LABELS } from '../records/wrap.ts';

type ProjectReadingNeeds = Omit<InboxReadingNeeds, 'labels' | 'reachSeconds'>;

interface ProjectReading {
  readonly isElsewhere: boolean;
  /** Each relay has given what it has, or does not answer. One that is away is not waited for once most have. */
  readonly isThrough: boolean;
  /** Some relay is there, and has told what is new. */
  readonly isInTouch: boolean;
  spans(): ReturnType<typeof spansOf>;
  start(): void;
  stop(): void;
  next(): void;
  /** Opens the relays anew, which may know who reads by an earlier signer or not at all. */
  again(): void;
  /** Which of these wraps relays still have. Null while not all of them tell. */
  whichAreThere(ids: readonly string[]): Promise<ReadonlySet<string> | null>;
}

const spansOf = (reading: ReturnType<typeof createInboxReading>) =>
  reading.relays.flatMap(({ url, span }) => (span ? [{ url, span }] : []));

/**
 * Reads what others tell an account of projects, as its private messages are read, but back to the beginning: a project that has long
 * been quiet is still one.
 */
export function createProjectReading(needs: ProjectReadingNeeds): ProjectReading {
  const { relays } = needs;
  const pools = new Map<string, InboxPool>();
  /** Until the relays are open again, nothing says what they have. */
  let isOpening = false;
  const reading = createInboxReading({
    ...needs,
    labels: PROJECT_LABELS,
    reachSeconds: Number.POSITIVE_INFINITY,
    onChange() {
      isOpening = false;
      needs.onChange();
    },
    relays: {
      ...relays,
      openPool(url) {
        const pool = relays.openPool(url);
        pools.set(url, pool);
        return pool;
      },
    },
  });
  const poolOf = (url: string) => pools.get(url) as InboxPool;

  return {
    get isElsewhere() {
      return reading.isElsewhere;
    },
    get isThrough() {
      if (isOpening || reading.published === 'asking') return false;
      const { relays } = reading;
      const awaited = relays.filter(({ state }) => state === 'reading');
      const haveGiven = relays.filter(({ state }) => state === 'whole' || state === 'full');
      // such a relay may give everything once it has heard who reads: its refusal alone is no history
      if (haveGiven.length === 0 && relays.some(({ state }) => state === 'unknown')) return false;
      const isMost = haveGiven.length > relays.length / 2;
      return awaited.length === 0 || (isMost && awaited.every(({ isAway }) => isAway));
    },
    get isInTouch() {
      return reading.relays.some(({ url, state }) => (state === 'whole' || state === 'full') && poolOf(url).connected);
    },
    spans: () => spansOf(reading),
    start: reading.start,
    stop: reading.stop,
    next: reading.next,
    again() {
      isOpening = true;
      reading.again();
    },
    async whichAreThere(ids) {
      const answers = await Promise.all(reading.relays.map(({ url }) => poolOf(url).query(url, [{ ids }])));
      if (answers.length === 0 || !answers.every(({ complete }) => complete)) return null;
      return new Set(answers.flatMap(({ events }) => events.map(({ id }) => id)));
    },
  };
}
