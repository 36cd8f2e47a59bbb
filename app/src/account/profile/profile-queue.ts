import type { Clock } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { PROFILE_KIND } from '../../../../lib/room/wire/roster-profile.ts';
import { hasAnswered, type PoolView } from '../../relays/pool-view.ts';

export type ProfilePool = Pick<PoolView, 'subscribe' | 'health' | 'close'>;

export type ProfileQueueNeeds = {
  readonly clock: Clock;
  openPool(): ProfilePool;
  isKnown(pubkey: string): boolean;
  receive(event: NostrEvent): void;
};

type Batch = { readonly pubkeys: readonly string[]; readonly attempt: number };

const LARGEST_BATCH = 48;
const BETWEEN_BATCHES_MS = 1_000;
/** After the first and the second attempt; there is no fourth. */
const RETRY_AFTER_MS = [1_000, 5_000];

/** Asks relays for profiles, a batch at a time, so that a long list of people does not open many subscriptions. */
export class ProfileQueue {
  readonly #needs: ProfileQueueNeeds;
  readonly #asked = new Set<string>();
  /** Who waits for a batch, with the number of attempts before it. */
  readonly #waiting = new Map<string, number>();
  readonly #unanswered = new Set<string>();
  /** The timers and the subscription of the moment. */
  readonly #endings = new Set<() => void>();
  #pool: ProfilePool | null = null;
  #busy = false;

  constructor(needs: ProfileQueueNeeds) {
    this.#needs = needs;
  }

  /** Those of the people who were not asked for before. From now on they were. */
  claim(pubkeys: readonly string[]): readonly string[] {
    const unasked = [...new Set(pubkeys)].filter((pubkey) => !this.#asked.has(pubkey));
    for (const pubkey of unasked) this.#asked.add(pubkey);
    return unasked;
  }

  add(pubkeys: Iterable<string>, attempt = 0): void {
    for (const pubkey of pubkeys) this.#waiting.set(pubkey, attempt);
    this.#next();
  }

  /** For those about whom no relay has said a word, three times over. */
  askAgain(): void {
    const unanswered = [...this.#unanswered];
    this.#unanswered.clear();
    this.add(unanswered);
  }

  /** Forgets who was asked for. */
  stop(): void {
    for (const end of this.#endings) end();
    this.#endings.clear();
    for (const people of [this.#asked, this.#waiting, this.#unanswered]) people.clear();
    this.#pool?.close();
    this.#pool = null;
    this.#busy = false;
  }

  #next(): void {
    const batch = this.#busy ? null : this.#takeBatch();
    if (!batch) return;
    this.#busy = true;
    this.#fetch(batch, (answered) => {
      if (!answered) this.#retry(batch);
      this.#later(BETWEEN_BATCHES_MS, () => {
        this.#busy = false;
        this.#next();
      });
    });
  }

  /** People of one attempt: a batch that fails is retried as a whole. */
  #takeBatch(): Batch | null {
    const pubkeys: string[] = [];
    let attempt = 0;
    for (const [pubkey, before] of this.#waiting) {
      if (pubkeys.length === LARGEST_BATCH || (pubkeys.length > 0 && before !== attempt)) break;
      this.#waiting.delete(pubkey);
      if (before > 0 && this.#needs.isKnown(pubkey)) continue;
      attempt = before;
      pubkeys.push(pubkey);
    }
    return pubkeys.length > 0 ? { pubkeys, attempt } : null;
  }

  #fetch({ pubkeys }: Batch, over: (answered: boolean) => void): void {
    const filter = { kinds: [PROFILE_KIND], authors: pubkeys, limit: pubkeys.length };
    try {
      this.#pool ??= this.#needs.openPool();
      const pool = this.#pool;
      const unsubscribe = pool.subscribe([filter], this.#needs.receive, () => {
        const answered = hasAnswered(pool);
        // later: the signal may come during the call that subscribes
        queueMicrotask(() => {
          if (!this.#endings.delete(unsubscribe)) return;
          unsubscribe();
          over(answered);
        });
      });
      this.#endings.add(unsubscribe);
    } catch (error) {
      console.warn('Public profiles could not be asked for:', error);
      over(false);
    }
  }

  #retry({ pubkeys, attempt }: Batch): void {
    const unknown = pubkeys.filter((pubkey) => !this.#needs.isKnown(pubkey));
    const pause = RETRY_AFTER_MS[attempt];
    if (pause !== undefined) this.#later(pause, () => this.add(unknown, attempt + 1));
    else for (const pubkey of unknown) this.#unanswered.add(pubkey);
  }

  #later(milliseconds: number, run: () => void): void {
    const stop = this.#needs.clock.later(() => {
      this.#endings.delete(stop);
      run();
    }, milliseconds);
    this.#endings.add(stop);
  }
}
