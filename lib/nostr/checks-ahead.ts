import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from './event.ts';
import { type EventCheck, verifyEventUncached } from './event-verifier.ts';
import type { Waiting } from './slices.ts';

/** The part of a `Worker` that is used here. It runs `check-worker.ts`. */
export type CheckWorker = Pick<Worker, 'postMessage' | 'terminate' | 'onmessage' | 'onerror'>;

export type ChecksAheadNeeds = {
  readonly clock: Clock;
  readonly openWorker: () => CheckWorker;
  readonly mostWorkers: number;
};

type Job = { readonly event: NostrEvent; readonly waiting: Waiting };

const MOST_WORKERS = 4;
/** By the time another thread has started and warmed up, the page itself has checked this many events. */
const WORTH_A_THREAD = 300;
const MOST_AT_ONCE = 16;
const IDLE_MS = 10_000;
/** A thread can end without an error. Events must not wait for it longer than this. */
const LONGEST_CHECK_MS = 5_000;

/**
 * A room's history has thousands of events, and each check takes about a millisecond. The page begins with the first events and
 * other threads with the last ones, until they meet.
 */
export class ChecksAhead {
  readonly #needs: ChecksAheadNeeds;
  readonly #results = new WeakMap<NostrEvent, boolean>();
  readonly #idle: CheckWorker[] = [];
  #jobs: Job[] = [];
  #workers = 0;
  #broken = false;
  #stopIdling = () => {};

  constructor(needs: ChecksAheadNeeds) {
    this.#needs = needs;
  }

  /** Answers at once. An event that no thread has checked is checked here. */
  readonly check: EventCheck = (event) => this.#results.get(event) ?? verifyEventUncached(event);

  /** Lets another thread check the event while it waits. The event may not be changed any more. */
  add(event: NostrEvent, waiting: Waiting): void {
    if (this.#broken) return;
    this.#jobs.push({ event, waiting });
    this.#assign();
  }

  #assign(): void {
    for (;;) {
      const worker = this.#idle.pop() ?? this.#open();
      if (!worker) return;
      const jobs = this.#takeLast();
      if (jobs.length > 0) {
        this.#give(worker, jobs);
      } else {
        this.#idle.push(worker);
        return;
      }
    }
  }

  #open(): CheckWorker | null {
    const { mostWorkers, openWorker } = this.#needs;
    if (this.#workers === mostWorkers || this.#jobs.length < WORTH_A_THREAD * (this.#workers + 1)) return null;
    this.#workers += 1;
    return openWorker();
  }

  #takeLast(): readonly Job[] {
    const jobs: Job[] = [];
    while (jobs.length < MOST_AT_ONCE) {
      const job = this.#jobs.pop();
      if (!job) break;
      if (job.waiting.hold()) jobs.push(job);
    }
    return jobs;
  }

  #give(worker: CheckWorker, jobs: readonly Job[]): void {
    const giveUp = () => {
      stopWaiting();
      worker.terminate();
      this.#broken = true; // the page checks all events itself, as without other threads
      this.#jobs = [];
      for (const { waiting } of jobs) waiting.release();
    };
    const stopWaiting = this.#needs.clock.later(giveUp, LONGEST_CHECK_MS);
    worker.onerror = giveUp;
    worker.onmessage = ({ data }: MessageEvent<readonly boolean[]>) => {
      stopWaiting();
      jobs.forEach(({ event, waiting }, index) => {
        this.#results.set(event, data[index] === true);
        waiting.release();
      });
      this.#idle.push(worker);
      this.#assign();
      this.#stopIdling();
      this.#stopIdling = this.#needs.clock.later(() => this.#rest(), IDLE_MS);
    };
    worker.postMessage(jobs.map(({ event }) => event));
  }

  #rest(): void {
    this.#workers -= this.#idle.length;
    for (const worker of this.#idle.splice(0)) worker.terminate();
  }
}

/** Made once for a page, and shared by all its relay pools. */
export const checksOnThreads = (clock: Clock): ChecksAhead =>
  new ChecksAhead({
    clock,
    // one processor stays free for the page
    mostWorkers: Math.max(1, Math.min(MOST_WORKERS, navigator.hardwareConcurrency - 1)),
    openWorker: () => new Worker(new URL('./check-worker.ts', import.meta.url), { type: 'module' }),
  });
