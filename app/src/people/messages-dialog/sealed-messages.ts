import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import type { Filter, NostrEvent } from '../../../../lib/nostr/event.ts';
import { readPages } from '../../../../lib/nostr/read-pages.ts';
import type { PoolView } from '../../relays/pool-view.ts';

/** What only the person's signer can open, and opens when they ask for it. */
export type SealedMessage<Content> = {
  readonly id: string;
  /** Who signed it. */
  readonly pubkey: string;
  readonly createdAt: Seconds;
  readonly state: 'sealed' | 'opening' | 'opened' | 'refused';
  /** Once it is open. */
  readonly content: Content | null;
};

export type SealedMessagesNeeds<Content> = {
  readonly clock: Clock;
  readonly filter: Filter;
  /** What this device has opened before. */
  readonly kept: readonly SealedMessage<Content>[];
  /** Throws when no relay may be asked. */
  openPool(): Pick<PoolView, 'describe' | 'query' | 'close'>;
  /** Anybody may have sent it. The connection has checked its signature. */
  isReadable(event: NostrEvent): boolean;
  /** Asks the signer. */
  open(event: NostrEvent): Promise<Content>;
  onChange(): void;
};

export interface SealedMessages<Content> {
  /** First what relays gave, then what was kept. The newest stands on top in each. */
  readonly all: readonly SealedMessage<Content>[];
  /** `silent`: no relay answered. `full`: they have more, which the next reading gives. */
  readonly reading: 'running' | 'answered' | 'silent' | 'full' | 'failed';
  readonly isOpening: boolean;
  /** Looks for what is not here yet. */
  read(): Promise<void>;
  /** One at a time: a signer may show a question for each. */
  open(id: string): Promise<void>;
}

/** In one reading. A relay that makes messages up takes no places from the others. */
const MOST_FOUND = 128;
const MOST_PAGES = 16;
const PAGE = 128;
const LONGEST_WAIT_MS = 30_000;

/** What relays hold for an account. All of it is gone with the life. */
export function createSealedMessages<Content extends { readonly expiresAt?: Seconds }>(
  life: Pick<Life, 'current' | 'onClose'>,
  { clock, filter, kept, openPool, isReadable, open, onChange }: SealedMessagesNeeds<Content>,
): SealedMessages<Content> {
  const events = new Map<string, NostrEvent>();
  const messages = new Map(kept.map((message) => [message.id, message]));
  /** By relay: whatever is later has been looked at. */
  const ends = new Map<string, number>();
  let reading: SealedMessages<Content>['reading'] = 'answered';
  let isOpening = false;
  let stopTimer = () => {};

  async function readAll(): Promise<typeof reading> {
    const pool = openPool();
    try {
      const relays = pool.describe().filter(({ read }) => read);
      const places = Math.ceil(MOST_FOUND / relays.length);
      const answers = await Promise.all(relays.map(({ url }) => readRelay(pool, url, places)));
      return answers.find((answer) => answer === 'full') ?? answers.find((answer) => answer === 'answered') ?? 'silent';
    } finally {
      pool.close();
    }
  }

  async function readRelay(pool: Pick<PoolView, 'query'>, url: string, places: number): Promise<typeof reading> {
    let left = places;
    const pages = readPages({
      ask: (range) => pool.query(url, [{ ...filter, limit: PAGE, ...range }], LONGEST_WAIT_MS),
      isEnough: (count) => count === MOST_PAGES || !life.current(),
      until: ends.get(url),
    });
    for await (const page of pages) {
      for (const event of page.events) {
        if (messages.has(event.id) || !isReadable(event)) continue;
        if (left === 0) {
          ends.set(url, event.created_at);
          return 'full';
        }
        left--;
        add(event);
      }
      tell();
      if (!page.complete) return 'silent';
      if (page.events.length === 0) {
        ends.delete(url);
        return 'answered';
      }
      ends.set(url, page.next);
    }
    return 'full';
  }

  function add(event: NostrEvent): void {
    const { id, pubkey, created_at: createdAt } = event;
    events.set(id, event);
    messages.set(id, { id, pubkey, createdAt, state: 'sealed', content: null });
  }

  /** Some messages end while somebody reads them. */
  function tell(): void {
    if (!life.current()) return;
    const now = nowSeconds(clock);
    for (const { id, content } of messages.values()) if (endOf(content) <= now) messages.delete(id);
    const next = Math.min(...Array.from(messages.values(), ({ content }) => endOf(content)));
    stopTimer();
    if (next < Number.POSITIVE_INFINITY) stopTimer = clock.later(tell, (next - now) * 1000);
    onChange();
  }

  const inOrder = (a: SealedMessage<Content>, b: SealedMessage<Content>) =>
    Number(events.has(b.id)) - Number(events.has(a.id)) || b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1);

  life.onClose(() => stopTimer());
  return {
    get all() {
      return [...messages.values()].sort(inOrder);
    },
    get reading() {
      return reading;
    },
    get isOpening() {
      return isOpening;
    },
    async read() {
      if (reading === 'running') return;
      reading = 'running';
      tell();
      try {
        reading = await readAll();
      } catch (error) {
        console.warn('Messages could not be read:', error);
        reading = 'failed';
      }
      tell();
    },
    async open(id) {
      const [event, message] = [events.get(id), messages.get(id)];
      if (isOpening || !event || !message) return;
      const change = (state: SealedMessage<Content>['state'], content: Content | null = null) => {
        isOpening = state === 'opening';
        messages.set(id, { ...message, state, content });
        tell();
      };
      change('opening');
      await open(event).then(
        (content) => change('opened', content),
        (error) => {
          console.warn('A message was not opened:', error);
          change('refused');
        },
      );
    },
  };
}

const endOf = (content: { readonly expiresAt?: Seconds } | null): number =>
  content?.expiresAt ?? Number.POSITIVE_INFINITY;
